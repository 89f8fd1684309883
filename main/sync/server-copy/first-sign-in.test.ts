import { expect, test } from 'vitest';
import { refused, unreachable } from '../../../tests/stand-ins/plays.ts';
import '../../../tests/quick-pass-phrases.ts';
import { createSyncComputer, PASSWORD, type SyncComputer } from '../../../tests/sync-computer.ts';
import { changeStatus, connectMailbox } from '../../../tests/sync-service/connections.ts';
import { CLIENT_IDS } from '../../../tests/sync-service/mail-settings.ts';
import { serverCopy } from '../../../tests/sync-service/server-copy.ts';
import { createSyncService } from '../../../tests/sync-service/sync-service.ts';
import { createAccountRemoval } from '../../accounts/account-removal.ts';
import { validateAccount } from '../../accounts/mail-account.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { writeFolderAppearances } from '../../settings/folder-appearances.ts';
import { accountImagePolicy } from '../../settings/image-policies.ts';
import { writePortableAppearance } from '../../settings/portable-appearance.ts';
import { SYNC_ORIGIN } from '../service/sync-origin.ts';
import { changeWithoutPublishing } from './unpublished-changes.ts';

async function settle(computers: readonly SyncComputer[]) {
  for (let round = 0; round < 4; round += 1) for (const computer of computers) await computer.sync();
}

const mailbox = (email: string, displayName = 'Анна') =>
  validateAccount({ id: email.split('@')[0], provider: 'mailru', email, displayName, password: 'x' });
const addresses = async ({ load }: SyncComputer) => (await load()).accounts.map(({ email }) => email).sort();

test('after a data reset, an old computer only uploads what is changed on it afterwards', async () => {
  const service = createSyncService();
  const folderAppearances = { home: { Счета: { emoji: '🧾' } } };
  const old = createSyncComputer(service, { accounts: [mailbox('home@mail.ru')], folderAppearances });
  await old.signIn('register');
  service.resetData(service.user('anna@example.org'));
  await old.signIn();
  const fresh = createSyncComputer(service, { accounts: [mailbox('work@mail.ru')] });
  await fresh.signIn();
  await settle([old, fresh]);
  expect([await addresses(old), await addresses(fresh)]).toEqual([
    ['home@mail.ru', 'work@mail.ru'],
    ['work@mail.ru'],
  ]);
  await old.mutate(({ accounts }) => void Object.assign(accounts[0] ?? {}, { displayName: 'Дом' }));
  await settle([old, fresh]);
  expect(await addresses(fresh)).toEqual(['home@mail.ru', 'work@mail.ru']);
  expect((await old.load()).folderAppearances).toEqual(folderAppearances);
});

test('a profile whose agreement an earlier version has written loses nothing and asks nothing', async () => {
  const service = createSyncService();
  const marks = { Счета: { emoji: '🧾' }, Работа: { emoji: '📁' } };
  const first = createSyncComputer(service, {
    accounts: [mailbox('home@mail.ru')],
    folderAppearances: { home: marks },
  });
  const second = createSyncComputer(service);
  await first.signIn('register');
  await second.signIn();
  await settle([first, second]);
  await second.mutate((profile) => {
    delete profile.syncedCopy;
    const [id = ''] = Object.keys(profile.folderAppearances ?? {});
    profile.folderAppearances = { [id]: { ...marks, Дом: { emoji: '🏠' } } };
  });
  await settle([second, first]);
  expect((await first.load()).folderAppearances).toEqual({ home: { ...marks, Дом: { emoji: '🏠' } } });
  expect([...(await first.trouble()), ...(await second.trouble())]).toEqual([]);
});

test('connecting a mailbox to the service causes no conflict, and disconnecting restores its own sign-in', async () => {
  const service = createSyncService();
  const email = 'anna@gmail.com';
  const computers = ['Анна', 'Личная'].map((displayName) => {
    const account = validateAccount({ provider: 'gmail', email, password: 'свой пароль', displayName });
    return createSyncComputer(service, { accounts: [account] });
  });
  for (const [index, computer] of computers.entries()) await computer.signIn(index ? 'login' : 'register');
  const user = service.user('anna@example.org');
  const connection = connectMailbox(user, { provider: 'gmail', email, clientId: CLIENT_IDS.gmail });
  await settle(computers);
  const stored = () => Promise.all(computers.map(async ({ load }) => (await load()).accounts[0]));
  expect(await stored()).toEqual(
    computers.map(() =>
      expect.objectContaining({
        displayName: 'Анна',
        cloudConnection: expect.objectContaining({ status: 'connected' }),
      }),
    ),
  );
  expect(JSON.stringify(await stored())).not.toContain('свой пароль');
  for (const computer of computers) expect(await computer.trouble()).toEqual([]);

  changeStatus(connection, 'disconnected');
  await settle(computers);
  expect(await stored()).toMatchObject(computers.map(() => ({ password: 'свой пароль' })));
  for (const computer of computers) expect(await computer.trouble()).toEqual([]);
});

test('a change on one computer is kept when the other has just learned about a connected mailbox', async () => {
  const service = createSyncService();
  const sign = (signature: string) => (profile: ProfileDocument) => {
    const accountId = profile.accounts.find(({ email }) => email === 'home@mail.ru')?.id ?? '';
    profile.composePreferences = [{ accountId, signature, templates: [], recipients: [] }];
  };
  const first = createSyncComputer(service, { accounts: [mailbox('home@mail.ru')] });
  const second = createSyncComputer(service);
  await first.signIn('register');
  await first.mutate(sign('Анна'));
  await first.sync();
  await second.signIn();
  await settle([first, second]);

  connectMailbox(service.user('anna@example.org'), { provider: 'custom', email: 'house@mail.ru' });
  for (const computer of [first, second]) await computer.sync();
  await first.mutate(sign('Анна Линд'));
  await settle([first, second]);
  for (const { load } of [first, second]) {
    expect((await load()).composePreferences).toMatchObject([{ signature: 'Анна Линд', templates: [] }]);
  }
});

test.each([
  { isLast: true, isNoticed: true },
  { isLast: true, isNoticed: false },
  { isLast: false, isNoticed: true },
])(
  'settings of a connected mailbox are kept after disconnecting it, and so are later changes (last one: $isLast, noticed: $isNoticed)',
  async ({ isLast, isNoticed }) => {
    const service = createSyncService();
    const email = 'anna@gmail.com';
    const sign = (address: string, signature: string) => (profile: ProfileDocument) => {
      const accountId = profile.accounts.find((account) => account.email === address)?.id ?? '';
      const others = profile.composePreferences?.filter((entry) => entry.accountId !== accountId) ?? [];
      profile.composePreferences = [...others, { accountId, signature, templates: [], recipients: [] }];
    };
    const own = validateAccount({ id: 'own', provider: 'gmail', email, password: 'свой пароль' });
    const first = createSyncComputer(service, { accounts: [mailbox('home@mail.ru'), own] });
    const second = createSyncComputer(service);
    await first.signIn('register');
    for (const address of [email, 'home@mail.ru']) await first.mutate(sign(address, 'Прежняя'));
    await first.sync();
    await second.signIn();
    const user = service.user('anna@example.org');
    if (!isLast) connectMailbox(user, { provider: 'custom', email: 'house@mail.ru' });
    const connection = connectMailbox(user, { provider: 'gmail', email, clientId: CLIENT_IDS.gmail });
    await settle([first, second]);
    await first.mutate(sign(email, 'Общая'));
    await settle([first, second]);

    changeStatus(connection, 'disconnected');
    for (const computer of isNoticed ? [first, second] : [first]) await computer.sync();
    await first.mutate(sign('home@mail.ru', 'Новая'));
    await first.mutate((profile) => {
      profile.savedSearches = [{ ...search(1), criteria: { ...search(1).criteria, accountId: 'own' } }];
    });
    await settle([first, second]);
    for (const computer of [first, second]) {
      const { composePreferences = [], savedSearches } = await computer.load();
      expect(savedSearches).toHaveLength(1);
      expect(composePreferences.map(({ signature }) => signature).sort()).toEqual(['Новая', 'Общая']);
      expect(await computer.trouble()).toEqual([]);
    }

    const marks = { Счета: { emoji: '🧾' } };
    await first.mutate((profile) => writeFolderAppearances(profile, 'own', marks));
    changeStatus(connection, 'connected');
    await settle([first, second]);
    for (const { load } of [first, second]) {
      const profile = await load();
      const shared = profile.accounts.find((account) => account.email === email);
      expect(profile.folderAppearances?.[shared?.id ?? '']).toEqual(marks);
    }
  },
);

test('a change on one computer is kept when only the other noticed that a mailbox was briefly disconnected', async () => {
  const service = createSyncService();
  const email = 'anna@gmail.com';
  const own = validateAccount({ id: 'own', provider: 'gmail', email, password: 'свой пароль' });
  const home = mailbox('home@mail.ru');
  const sign = (signature: string) => (profile: ProfileDocument) => {
    profile.composePreferences = [own, home].map(({ id }) => ({
      accountId: id,
      signature: id === own.id ? 'Общая' : signature,
      templates: [],
      recipients: [],
    }));
  };
  const first = createSyncComputer(service, { accounts: [home, own] });
  const second = createSyncComputer(service);
  await first.signIn('register');
  await first.mutate(sign('Прежняя'));
  await first.sync();
  await second.signIn();
  const user = service.user('anna@example.org');
  const connection = connectMailbox(user, { provider: 'gmail', email, clientId: CLIENT_IDS.gmail });
  connectMailbox(user, { provider: 'custom', email: 'house@mail.ru' });
  await settle([first, second]);

  changeStatus(connection, 'disconnected');
  await second.sync();
  changeStatus(connection, 'connected');
  await first.sync();
  await first.mutate(sign('Новая'));
  await settle([first, second]);
  for (const { load } of [first, second]) {
    const { composePreferences = [] } = await load();
    expect(composePreferences.map(({ signature }) => signature).sort()).toEqual(['Новая', 'Общая']);
  }
});

test("a setting changed right after signing in isn't replaced by an older one", async () => {
  const service = createSyncService();
  const first = createSyncComputer(service, { accounts: [mailbox('home@mail.ru')] });
  const second = createSyncComputer(service);
  await first.signIn('register');
  await second.signIn();
  const restore = service.always('*', unreachable());
  await second.mutate((profile) => void writePortableAppearance(profile, { theme: 'dark' }));
  await second.settings.refresh(true);
  restore();
  await first.mutate((profile) => void writePortableAppearance(profile, { theme: 'gray' }));
  await settle([first, second]);
  expect((await second.load()).appearance?.theme).toBe('dark');
  expect(await second.trouble()).toHaveLength(1);
});

test('settings deleted just before their mailbox was connected stay deleted', async () => {
  const service = createSyncService();
  const email = 'anna@gmail.com';
  const accounts = [validateAccount({ id: 'anna', provider: 'gmail', email, password: 'x' })];
  const set = (isFavourite: boolean, senders: string[]) => (profile: ProfileDocument) => {
    const [{ id = '' } = {}] = profile.accounts;
    profile.railFavoriteAccounts = isFavourite ? [id] : [];
    profile.externalImagePreferences = { [id]: { mode: 'trusted', senders, domains: [] } };
  };
  const [first, second] = [createSyncComputer(service, { accounts }), createSyncComputer(service)];
  await first.signIn('register');
  await first.mutate(set(true, ['boris@mail.ru', 'shop@mail.ru']));
  await first.sync();
  await second.signIn();
  await settle([first, second]);

  await second.mutate(set(false, ['shop@mail.ru']));
  const user = service.user('anna@example.org');
  connectMailbox(user, { provider: 'gmail', email, clientId: CLIENT_IDS.gmail });
  await settle([second, first]);
  for (const { load } of [first, second]) {
    const profile = await load();
    const { id = '' } = profile.accounts[0] ?? {};
    expect(profile.railFavoriteAccounts ?? []).toEqual([]);
    expect(accountImagePolicy(profile, id)).toMatchObject({ senders: ['shop@mail.ru'] });
  }
});

test.each([{ isNoticed: true }, { isNoticed: false }])(
  'the password of a disconnected mailbox reaches the other computer (which noticed the disconnection: $isNoticed)',
  async ({ isNoticed }) => {
    const service = createSyncService();
    const [here, there] = [createSyncComputer(service), createSyncComputer(service)];
    await here.signIn('register');
    const email = 'anna@mail.ru';
    const connection = connectMailbox(service.user('anna@example.org'), { provider: 'custom', email });
    await there.signIn();
    await settle([here, there]);
    const stored = async ({ load }: SyncComputer) => (await load()).accounts[0];
    const before = await stored(there);
    expect(before).toMatchObject({ cloudConnection: { status: 'connected' } });

    changeStatus(connection, 'disconnected');
    await here.sync();
    if (isNoticed) await there.sync();
    await here.mutate(({ accounts }) => {
      const { id } = accounts[0] ?? {};
      accounts[0] = validateAccount({ id, provider: 'mailru', email, password: 'свой пароль' });
    });
    await settle([here, there]);
    expect(await stored(there)).toEqual({ ...(await stored(here)), id: before?.id });
    expect([...(await here.trouble()), ...(await there.trouble())]).toEqual([]);
  },
);

test.each([{ signsInAnew: false }, { signsInAnew: true }])(
  'a server copy restored from a backup brings back no old password or removed mailbox (after a new sign-in: $signsInAnew)',
  async ({ signsInAnew }) => {
    const service = createSyncService();
    const computer = createSyncComputer(service, {
      accounts: [mailbox('home@mail.ru'), mailbox('old@mail.ru')],
    });
    await computer.signIn('register');
    const copy = serverCopy(service.user('anna@example.org'));
    const backup = copy.payload;
    await computer.mutate(({ accounts }) => {
      accounts.pop();
      Object.assign(accounts[0] ?? {}, { password: 'новый' });
    });
    // Another computer writes first; the retry follows at once.
    service.next('PUT /v1/vault', refused(409, { error: 'newer' }));
    await computer.sync();
    expect(await computer.trouble()).toEqual([]);

    // Others have written since, so the revision looks new.
    Object.assign(copy, { revision: copy.revision + 3, payload: backup });
    if (signsInAnew) {
      await computer.operations.syncLogout();
      await computer.signIn();
    } else await computer.sync();
    expect((await computer.load()).accounts).toMatchObject([{ email: 'home@mail.ru', password: 'новый' }]);
    expect(await computer.trouble()).toEqual([]);
  },
);

test('a new password is kept if the service restores an older copy and another computer continues from it', async () => {
  const service = createSyncService();
  const [here, there] = [1, 2].map(() => createSyncComputer(service)) as [SyncComputer, SyncComputer];
  await here.mutate(({ accounts }) => void accounts.push(mailbox('home@mail.ru')));
  await here.signIn('register');
  await there.signIn();
  const copy = serverCopy(service.user('anna@example.org'));
  const backup = { ...copy };
  const setPassword = ({ mutate }: SyncComputer, password: string) =>
    mutate(({ accounts }) => void Object.assign(accounts[0] ?? {}, { password }));
  await setPassword(here, 'новый');
  await here.sync();
  Object.assign(copy, backup);
  for (const address of ['a@mail.ru', 'b@mail.ru', 'c@mail.ru']) {
    await there.mutate(({ accounts }) => void accounts.push(mailbox(address)));
    await there.sync();
  }

  await here.sync();
  await there.sync();
  for (const { load, trouble } of [here, there]) {
    expect([(await load()).accounts[0]?.password, await trouble()]).toEqual(['новый', []]);
  }
});

const id = (number: number) => `00000000-0000-4000-8000-00000000000${number}`;
const search = (number: number) => ({
  id: id(number),
  name: `Поиск ${number}`,
  criteria: { folder: 'INBOX', query: `${number}` },
});

test('a sync counts as successful if the copy was answered, even if other requests fail', async () => {
  const service = createSyncService();
  const [first, second] = [createSyncComputer(service), createSyncComputer(service)];
  await first.signIn('register');
  await second.signIn();
  await first.mutate(({ accounts }) => void accounts.push(mailbox('home@mail.ru')));
  await first.sync();
  const restore = service.always('GET /v1/mail-connections', refused(503));
  await second.sync();
  restore();
  expect([await second.trouble(), await addresses(second)]).toEqual([[], ['home@mail.ru']]);
});

test.each(['a mailbox is no longer connected', 'a new computer learns late which mailboxes are'])(
  'deleted groups and searches stay deleted when %s',
  async (situation) => {
    const service = createSyncService();
    const group = (number: number, accountIds: string[]) => ({
      id: id(number),
      name: `Группа ${number}`,
      parentId: null,
      accountIds,
    });
    const first = createSyncComputer(service, {
      accounts: [mailbox('home@mail.ru')],
      savedSearches: [search(1), search(2)],
      accountGroups: [group(3, ['home']), group(4, [])],
    });
    await first.signIn('register');
    const user = service.user('anna@example.org');
    const connection = connectMailbox(user, { provider: 'custom', email: 'house@mail.ru' });
    const computers = [first, createSyncComputer(service)];
    await computers[1]?.signIn();
    await settle(computers);
    await first.mutate((profile) => {
      Object.assign(profile, { savedSearches: [search(2), search(5)], accountGroups: [group(6, [])] });
    });
    await first.sync();
    // The shared settings may arrive before the rest.
    await computers[1]?.settings.refresh(true);
    await settle(computers);

    if (situation.startsWith('a mailbox')) changeStatus(connection, 'disconnected');
    else {
      const restore = service.always('GET /v1/mail-connections', refused(503));
      const late = createSyncComputer(service);
      await late.signIn();
      restore();
      computers.push(late);
    }
    await settle(computers);
    for (const computer of computers) {
      const { savedSearches, accountGroups } = await computer.load();
      expect([savedSearches, accountGroups]).toEqual([[search(2), search(5)], [group(6, [])]]);
      expect(await computer.trouble()).toEqual([]);
    }
  },
);

test.each([{ isConnected: false }, { isConnected: true }])(
  "a computer without a mailbox doesn't delete its settings on the others (connected there: $isConnected)",
  async ({ isConnected }) => {
    const service = createSyncService();
    const mark = { Счета: { emoji: '📁' } };
    const newMark = { Счета: { emoji: '🧾' } };
    const first = createSyncComputer(service, {
      accounts: [mailbox('home@mail.ru'), mailbox('work@mail.ru')],
      folderAppearances: { home: mark, work: mark },
      savedSearches: [{ ...search(1), criteria: { folder: 'INBOX', query: '1', accountId: 'work' } }],
      railFavoriteAccounts: ['work'],
    });
    await first.signIn('register');
    const user = service.user('anna@example.org');
    if (isConnected) connectMailbox(user, { provider: 'custom', email: 'house@mail.ru' });
    const second = createSyncComputer(service);
    await second.signIn();
    await settle([first, second]);
    const { store } = second;
    const removal = createAccountRemoval({ ...store, signIns: [], localCopies: [], changeWithoutPublishing });
    const work = (await second.load()).accounts.find(({ email }) => email === 'work@mail.ru');
    await removal.operations.removeAccount(work?.id ?? '');
    await first.mutate((profile) => void Object.assign(profile.folderAppearances ?? {}, { work: newMark }));
    await settle([first, second]);
    await second.mutate((profile) => {
      const [home] = profile.accounts.filter(({ email }) => email === 'home@mail.ru');
      profile.folderAppearances = { [home?.id ?? '']: { Счета: { emoji: '🏠' } } };
      profile.savedSearches = [search(2)];
      profile.railFavoriteAccounts = [home?.id ?? ''];
    });
    await settle([first, second]);
    const { folderAppearances, savedSearches, railFavoriteAccounts } = await first.load();
    expect(folderAppearances).toEqual({ home: { Счета: { emoji: '🏠' } }, work: newMark });
    expect(savedSearches?.map(({ name }) => name).sort()).toEqual(['Поиск 1', 'Поиск 2']);
    expect(railFavoriteAccounts?.toSorted()).toEqual(['home', 'work']);
    for (const computer of [first, second]) expect(await computer.trouble()).toEqual([]);
  },
);

test('if two computers together have too many templates for a mailbox, the user chooses', async () => {
  const service = createSyncService();
  const email = 'anna@gmail.com';
  const computers = ['a', 'b'].map((name, index) => {
    const templates = Array.from({ length: 15 }, (_, number) => ({
      id: `${name}${number}`,
      name: 'Ответ',
      subject: '',
      text: `От ${name}`,
    }));
    return createSyncComputer(service, {
      accounts: [validateAccount({ id: name, provider: 'gmail', email, password: 'x' })],
      composePreferences: [{ accountId: name, signature: '', templates, recipients: [] }],
      savedSearches: [search(index)],
    });
  });
  const [first, second] = computers;
  await first?.signIn('register');
  const user = service.user('anna@example.org');
  connectMailbox(user, { provider: 'gmail', email, clientId: CLIENT_IDS.gmail });
  await second?.signIn();
  await settle(computers);
  const stored = () =>
    Promise.all(
      computers.map(async ({ load }) => {
        const { composePreferences = [], savedSearches } = await load();
        return [composePreferences[0]?.templates.at(-1)?.id, savedSearches?.length];
      }),
    );
  expect(await stored()).toEqual([
    ['a14', 2],
    ['b14', 2],
  ]);
  await first?.settings.operations.resolveWorkspaceConflict('browser');
  await settle(computers);
  expect(await stored()).toEqual([
    ['b14', 2],
    ['b14', 2],
  ]);
  for (const computer of computers) expect(await computer.trouble()).toEqual([]);
});

test('after a sign-in with a derived credential, the password is never sent to the service', async () => {
  const service = createSyncService({ origin: SYNC_ORIGIN });
  const computer = createSyncComputer(service, { accounts: [mailbox('home@mail.ru')] });
  await computer.signIn('register');
  service.always('POST /v1/auth/login', refused(409, { error: 'legacy_credentials' }));
  await expect(computer.signIn()).rejects.toThrow('Нужно обновить аккаунт синхронизации.');
  await computer.operations.syncLogout();
  await expect(computer.signIn()).rejects.toThrow('Нужно обновить аккаунт синхронизации.');
  expect(JSON.stringify(service.requests)).not.toContain(PASSWORD);
});

test('the page shows the result and time of each sync', async () => {
  const service = createSyncService();
  const computer = createSyncComputer(service, { accounts: [mailbox('home@mail.ru')] });
  const then = '2026-01-01T05:42:00.000Z';
  await computer.signIn('register');
  await computer.mutate(({ sync }) => void Object.assign(sync ?? {}, { lastSynced: then }));
  service.next('GET /v1/vault', refused(503));
  await computer.sync();
  await computer.sync();
  const told = computer.told.map(({ auto, lastSynced }) => [auto?.status, lastSynced === then]);
  expect(told).toEqual([
    ['ready', false],
    ['error', true],
    ['ready', false],
  ]);
});
