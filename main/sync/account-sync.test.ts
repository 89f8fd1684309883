import { mkdtemp, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { editCopy } from '../../tests/other-programs.ts';
import '../../tests/quick-pass-phrases.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { createMailDoors } from '../../tests/stand-ins/mail-doors.ts';
import { altered, lost, refused, repeated, unreachable } from '../../tests/stand-ins/plays.ts';
import { createSyncService, type SyncService } from '../../tests/sync-service/sync-service.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { cleanFolderAppearances } from '../settings/folder-appearances.ts';
import { createAccountSync } from './account-sync.ts';
import { encryptSyncPayload } from './sealing/sync-payload-envelope.ts';
import { AUTO_INTERVAL_MS } from './server-copy/sync-attempt.ts';
import { watchServiceReturn } from './service/service-return.ts';

const EMAIL = 'anna@example.org';
const PASSWORD = 'очень длинный пароль';
let service: SyncService;
let files: string[];

beforeEach(() => {
  service = createSyncService();
  files = [];
});
afterEach(() => expect(service.malformed).toEqual([]));

const mailbox = (name: string, more = {}) =>
  validateAccount({ id: name, provider: 'mailru', email: `${name}@mail.ru`, password: 'пароль', ...more });

function computer(initial: Partial<ProfileDocument> = {}, doors = createMailDoors()) {
  const store = createProfileInMemory(initial);
  const sync = createAccountSync({
    load: store.load,
    mutate: store.mutate,
    fetchImpl: service.fetch,
    syncOrigin: service.origin,
    openExternal: async () => {},
    settingsChanged() {},
    refreshConnectedMail: async () => {},
    carryMailbox() {},
    testConnection: doors.testConnection,
    dialogs: { open: async () => files, save: async () => files[0] },
  });
  return {
    ...sync.operations,
    ...sync,
    store,
    signIn: (mode: 'login' | 'register' = 'login') =>
      sync.operations.syncAuth({ mode, email: ' Anna@Example.org', password: PASSWORD }),
    rename: (id: string, displayName: string) =>
      store.mutate(
        ({ accounts }) =>
          void Object.assign(accounts.find((account) => account.id === id) ?? {}, { displayName }),
      ),
    names: async () =>
      (await store.load()).accounts.map(({ email, displayName }) => `${email} ${displayName}`).sort(),
    /** Runs like the timer until nothing is left to do. */
    async sync() {
      await sync.operations.syncRunAuto();
    },
  };
}

/** Two computers of one person that agree with the service. */
async function twoComputers() {
  const first = computer({ accounts: [mailbox('home')] });
  await first.signIn('register');
  await first.sync();
  await first.rename('home', 'Дом');
  await first.sync();
  const second = computer();
  await second.signIn();
  await second.sync();
  return { first, second };
}

test('a mailbox and later changes of it reach the other computer', async () => {
  const { first, second } = await twoComputers();
  expect(await second.names()).toEqual(['home@mail.ru Дом']);
  const [account] = (await second.store.load()).accounts;
  await second.rename(account?.id ?? '', 'Дача');
  await second.sync();
  await first.sync();
  expect(await first.names()).toEqual(['home@mail.ru Дача']);
  expect((await first.store.load()).accounts[0]?.id).toBe('home');
  expect(JSON.stringify(service.requests)).not.toContain('пароль');
});

test("taking over the server copy doesn't restore an old password", async () => {
  const { first } = await twoComputers();
  const doors = createMailDoors({ 'home@mail.ru': 'новый' });
  const second = computer({ accounts: [mailbox('home', { password: 'новый', displayName: 'Дача' })] }, doors);
  await second.signIn();
  for (const isSilent of [false, true]) {
    doors.isSilent = isSilent;
    await second.rename('home', 'Дача');
    const { id } = await second.syncPull();
    await second.applyTransfer({ id, replaceEmails: ['home@mail.ru'] });
    expect((await second.store.load()).accounts).toMatchObject([{ displayName: 'Дом', password: 'новый' }]);
  }
  doors.isSilent = false;
  for (const { sync } of [second, first]) await sync();
  expect((await first.store.load()).accounts).toMatchObject([{ password: 'новый' }]);
});

test('a mailbox that only another version can read stays in the server copy, and all others are synced', async () => {
  const { first, second } = await twoComputers();
  const odd = { ...mailbox('home'), displayName: 'Дом', emoji: '🫪🫪' };
  const elsewhere = { ...mailbox('work'), emoji: '🫪🫪' };
  await editCopy(service, first.store, (copy) =>
    Object.assign(copy, { accounts: [], unread: [odd, elsewhere] }),
  );
  await first.rename('home', 'Дача');
  await first.store.mutate(({ accounts }) => void accounts.push(mailbox('trips')));
  for (const { sync } of [first, second, first]) await sync();
  expect(await first.names()).toEqual(['home@mail.ru Дача', 'trips@mail.ru trips']);
  expect(await second.names()).toEqual(['home@mail.ru Дом', 'trips@mail.ru trips']);
  expect((await second.publicState()).auto?.status).toBe('ready');
  await editCopy(service, first.store, (copy) => {
    expect(copy.unread).toEqual([odd, elsewhere]);
    // The other version makes the account readable again.
    const { accounts, unread, ...others } = copy;
    Object.assign(copy, {
      ...others,
      accounts: [...(accounts as object[]), { ...odd, emoji: '🏠' }],
      unread: [],
    });
  });
  for (const { sync } of [first, second]) await sync();
  expect((await first.store.load()).accounts[0]).toMatchObject({ displayName: 'Дача', emoji: '🏠' });
});

test('a sync without changes only reads the server copy', async () => {
  const { first } = await twoComputers();
  await first.sync();
  service.requests.length = 0;
  await first.sync();
  expect(service.requests.map(({ route }) => route)).toEqual(['GET /v1/vault']);
});

test('if both computers change the same mailbox, nothing is lost and the user chooses', async () => {
  const { first, second } = await twoComputers();
  const [account] = (await second.store.load()).accounts;
  await first.rename('home', 'Первый');
  await second.rename(account?.id ?? '', 'Второй');
  await first.sync();
  await second.sync();
  expect(await second.names()).toEqual(['home@mail.ru Второй']);
  expect((await second.publicState()).auto).toMatchObject({
    status: 'conflict',
    conflicts: ['home@mail.ru'],
  });

  const preview = await second.syncPull();
  expect(preview.accounts).toMatchObject([
    { displayName: 'Первый', localDisplayName: 'Второй', status: 'changed' },
  ]);
  const choice = { id: preview.id, replaceEmails: ['home@mail.ru'] };
  expect(await second.applyTransfer(choice)).toEqual({ added: 0, replaced: 1, kept: 0 });
  await expect(second.applyTransfer(choice)).rejects.toThrow('время просмотра истекло');
  expect(await second.names()).toEqual(['home@mail.ru Первый']);
  expect((await second.publicState()).auto).toMatchObject({ status: 'ready' });
});

test("a conflict about a mailbox doesn't delay other changes, and solving it changes nothing else", async () => {
  const { first, second } = await twoComputers();
  for (const [index, { store, sync }] of [first, second].entries()) {
    await store.mutate((profile) => {
      const [account] = profile.accounts;
      Object.assign(account ?? {}, { displayName: `Имя ${index}` });
      const marks = { [`Папка ${index}`]: { emoji: '📁' }, Счета: { color: `#00000${index}` } };
      profile.folderAppearances = { [account?.id ?? '']: marks };
    });
    await sync();
  }
  await first.sync();
  const marks = async ({ store }: typeof first) =>
    Object.values((await store.load()).folderAppearances ?? {}).map((stored) => {
      const { Счета: mark, ...others } = cleanFolderAppearances(stored);
      return [mark?.color, ...Object.keys(others).sort()];
    });
  expect([await marks(first), await marks(second)]).toEqual([
    [['#000000', 'Папка 0', 'Папка 1']],
    [['#000001', 'Папка 0', 'Папка 1']],
  ]);

  const { id, settings } = await second.syncPull();
  expect(settings).toEqual(['Оформление папок']);
  await second.applyTransfer({ id, replaceEmails: ['home@mail.ru'], applySettings: false });
  for (const { sync } of [second, first]) await sync();
  expect([await second.names(), await marks(second)]).toEqual([
    ['home@mail.ru Имя 0'],
    [['#000001', 'Папка 0', 'Папка 1']],
  ]);
  expect((await second.publicState()).auto?.status).toBe('ready');

  // A difference that was left alone becomes a change again once either side is edited.
  const accountId = (await second.store.load()).accounts[0]?.id ?? '';
  await second.store.mutate((profile) => {
    profile.folderAppearances = { [accountId]: { Счета: { color: '#000002' } } };
  });
  for (const { sync } of [second, first]) await sync();
  expect(await marks(first)).toEqual([['#000002']]);
});

test('a change made during the upload causes no conflict, even after a restart', async () => {
  const { first, second } = await twoComputers();
  await first.rename('home', 'Раз');
  const late = service.hold('PUT /v1/vault');
  const running = first.sync();
  await late.done;
  await first.rename('home', 'Два');
  late.release();
  await running;
  const restarted = computer(await first.store.load());
  await restarted.sync();
  expect((await restarted.publicState()).auto?.status).toBe('ready');
  await second.sync();
  expect(await second.names()).toEqual(['home@mail.ru Два']);
});

test('another computer can continue from a copy that was uploaded during a further change', async () => {
  const { first, second } = await twoComputers();
  service.next('GET /v1/vault', unreachable());
  await first.sync();
  await first.rename('home', 'Раз');
  const late = service.hold('PUT /v1/vault');
  const running = first.sync();
  await late.done;
  await first.store.mutate(({ accounts }) => void accounts.push(mailbox('work')));
  late.release();
  await running;
  // The failure is cleared, so its pause doesn't delay the changes that still wait here.
  expect((await first.publicState()).auto?.status).toBe('ready');
  await second.sync();
  await second.rename((await second.store.load()).accounts[0]?.id ?? '', 'Два');
  await second.sync();
  await first.sync();
  expect(await first.names()).toEqual(['home@mail.ru Два', 'work@mail.ru work']);
});

test('uploads whose answers are lost cause no conflict', async () => {
  const { first, second } = await twoComputers();
  for (const [name, play] of [
    ['Раз', lost],
    ['Два', unreachable('ECONNRESET')],
  ] as const) {
    await first.rename('home', name);
    service.next('PUT /v1/vault', play);
    await first.sync();
    expect((await first.publicState()).auto?.status).toBe('error');
  }
  await first.rename('home', 'Три');
  await first.sync();
  await second.sync();
  expect(await second.names()).toEqual(['home@mail.ru Три']);
});

test('the pause after a failure is respected, and not extended when the clock is set back', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { first } = await twoComputers();
  service.next('GET /v1/vault', unreachable());
  await first.sync();
  const status = async () => (await first.publicState()).auto?.status;
  await first.syncMailboxChanges();
  expect(await status()).toBe('error');
  vi.setSystemTime(Date.now() - 86_400_000);
  await first.syncMailboxChanges();
  expect(await status()).toBe('ready');
});

test('a failed sync is repeated as soon as the service answers again, but not at every answer', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { first } = await twoComputers();
  const returns: Promise<void>[] = [];
  const ask = watchServiceReturn(service.fetch, () => returns.push(first.serviceReturned()));
  async function comeBack() {
    service.next('GET /health', unreachable());
    await ask(`${service.origin}/health`).catch(() => {});
    await ask(`${service.origin}/health`);
    await Promise.all(returns);
    return (await first.publicState()).auto?.status;
  }
  service.next('GET /v1/vault', unreachable());
  await first.sync();
  expect(await comeBack()).toBe('ready');
  vi.advanceTimersByTime(AUTO_INTERVAL_MS);

  const tries = () => service.requests.filter(({ route }) => route === 'GET /v1/vault').length;
  for (let time = 0; time <= 9; time += 1) service.next('GET /v1/vault', refused(500, {}));
  await first.sync();
  const before = tries();
  for (let time = 0; time < 9; time += 1) {
    expect(await comeBack()).toBe('error');
  }
  expect(tries() - before).toBe(1);
});

test('a registration whose answer was lost still signs the user in', async () => {
  service.next('POST /v1/auth/register', lost);
  const first = computer();
  await first.signIn('register');
  expect(await first.publicState()).toMatchObject({ connected: true, email: EMAIL, managedDataKey: true });
  await expect(computer().signIn('register')).rejects.toThrow('Аккаунт с таким email уже существует.');
  const wrong = { mode: 'login', email: EMAIL, password: 'совсем другой пароль' } as const;
  await expect(computer().syncAuth(wrong)).rejects.toThrow('Сервер отклонил вход.');
});

test('a session ended on another computer ends here at the next request, and the mailboxes stay', async () => {
  const { first, second } = await twoComputers();
  const list = await second.listSyncDevices();
  expect(list?.devices).toHaveLength(2);
  const other = list?.devices.find(({ current }) => !current);
  await second.revokeSyncDevice({ id: other?.id ?? '' });
  await first.sync();
  expect(await first.publicState()).toEqual({ email: EMAIL, connected: false });
  expect(await first.names()).toEqual(['home@mail.ru Дом']);

  service.next('DELETE /v1/session', refused(500));
  expect(await second.syncLogout()).toEqual({ revoked: false });
  expect((await second.store.load()).sync).toEqual({ email: EMAIL, serverUrl: service.origin });
});

test.each([
  { reply: { revision: -1 }, message: 'Сервер вернул неверную версию хранилища.' },
  { reply: { payload: { version: 2 } }, message: 'Неподдерживаемая версия хранилища' },
])('an invalid server copy changes nothing: $message', async ({ reply, message }) => {
  const { second } = await twoComputers();
  service.next('GET /v1/vault', altered(reply));
  await expect(second.syncPull()).rejects.toThrow(message);
  expect(await second.names()).toEqual(['home@mail.ru Дом']);
});

test('an accounts file can be opened on another computer, but only with its passphrase', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'accounts-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  files = [join(folder, 'Velmora-accounts.velmora')];
  const passphrase = 'длинная фраза';
  const imap = { host: 'new.example.org', port: 993, secure: true };
  const accounts = [mailbox('a'), mailbox('b', { imap })];
  expect(await computer({ accounts }).exportVault({ passphrase })).toBe(true);
  expect((await stat(files[0] ?? '')).mode & 0o777).toBe(0o600);

  const other = computer({ accounts: [mailbox('b', { displayName: 'Другой' })] });
  const [saved = ''] = files;
  files = [`${saved}.gone`];
  await expect(other.importVault({ passphrase })).rejects.toThrow('Не удалось открыть файл.');
  files = [saved];
  await expect(other.importVault({ passphrase: 'другая фраза' })).rejects.toThrow('Не удалось расшифровать');
  const preview = await other.importVault({ passphrase });
  expect(preview?.accounts.map(({ status }) => status)).toEqual(['new', 'changed']);
  const keep = { id: preview?.id ?? '', replaceEmails: [] };
  await expect(other.applyTransfer({ ...keep, replaceEmails: ['a@mail.ru'] })).rejects.toThrow(
    'Некорректный выбор',
  );
  expect(await other.applyTransfer(keep)).toEqual({ added: 1, replaced: 0, kept: 1 });
  expect(await other.names()).toEqual(['a@mail.ru a', 'b@mail.ru Другой']);
  // The account in the file may be old: its sign-in is taken only once its mail server has accepted it.
  for (const isSilent of [false, true]) {
    const own = mailbox('b', { displayName: 'Другой', password: 'новый' });
    const third = computer({ accounts: [own] }, Object.assign(createMailDoors(), { isSilent }));
    const { id = '' } = (await third.importVault({ passphrase })) ?? {};
    await third.applyTransfer({ id, replaceEmails: ['b@mail.ru'] });
    const signIn = isSilent ? own : mailbox('b', { imap });
    expect((await third.store.load()).accounts[0]).toMatchObject({ ...signIn, displayName: 'b' });
  }

  expect(await computer({}).exportVault({ passphrase })).toBe(true);
  expect(await other.importVault({ passphrase })).toMatchObject({ accounts: [] });

  const unread = [{ ...mailbox('c'), emoji: 'из новой версии' }];
  await writeFile(saved, JSON.stringify(await encryptSyncPayload({ accounts: [], unread }, passphrase)));
  await expect(other.importVault({ passphrase })).rejects.toThrow('Некорректный файл хранилища.');
});

test('changes by another computer arrive even if the answer to our own upload was lost', async () => {
  const { first, second } = await twoComputers();
  await second.store.mutate(({ accounts }) => void accounts.push(mailbox('work')));
  await second.sync();
  await first.rename('home', 'Новое имя');
  service.next('PUT /v1/vault', lost);
  await first.sync();
  await first.sync();
  expect(await first.names()).toEqual(['home@mail.ru Новое имя', 'work@mail.ru work']);
});

test('another computer can continue from our upload before its answer arrives here', async () => {
  const { first, second } = await twoComputers();
  await first.rename('home', 'Новое имя');
  service.next('PUT /v1/vault', lost);
  await first.sync();
  await second.sync();
  await second.store.mutate(({ accounts }) => void accounts.push(mailbox('work')));
  await second.sync();
  await first.rename('home', 'Ещё новее');
  await first.sync();
  await second.sync();
  const names = ['home@mail.ru Ещё новее', 'work@mail.ru work'];
  expect([await first.names(), await second.names()]).toEqual([names, names]);
});

test.each([
  { what: 'the present service', options: {} },
  { what: 'an older service', options: { dataGenerations: false, managedDataKeys: false } },
])('a mailbox changed while signed out of $what keeps the change', async ({ options }) => {
  service = createSyncService(options);
  const { first, second } = await twoComputers();
  await first.syncLogout();
  await first.rename('home', 'Без входа');
  await first.signIn();
  await first.sync();
  await second.sync();
  expect([await first.names(), await second.names()]).toEqual([
    ['home@mail.ru Без входа'],
    ['home@mail.ru Без входа'],
  ]);
});

test('after a pause of the sync, what the user keeps stays, and what was deleted here meanwhile is gone everywhere', async () => {
  const { first, second } = await twoComputers();
  const mark = ({ store }: typeof first, marks: Record<string, string>) =>
    store.mutate((profile) => {
      const colors = Object.entries(marks).map(([path, color]) => [path, { color }]);
      profile.folderAppearances = { [profile.accounts[0]?.id ?? '']: Object.fromEntries(colors) };
    });
  const marksOn = async ({ store }: typeof first) => {
    const [marks] = Object.values((await store.load()).folderAppearances ?? {}).map(cleanFolderAppearances);
    return Object.fromEntries(Object.entries(marks ?? {}).map(([path, { color }]) => [path, color]));
  };
  await mark(first, { Счета: '#aabbcc', Дом: '#aabbcc', Сад: '#aabbcc' });
  await first.sync();
  await second.sync();
  await first.syncConfigureAuto({ enabled: false });
  await mark(first, { Дом: '#aabbcc', Сад: '#aabbcc' });
  await mark(second, { Счета: '#aabbcc', Дом: '#112233' });
  await second.rename((await second.store.load()).accounts[0]?.id ?? '', 'Дача');
  await second.sync();
  const { id } = await first.syncPull();
  await first.applyTransfer({ id, replaceEmails: [], applySettings: false });
  await first.syncConfigureAuto({ enabled: true });
  for (const { sync } of [first, second, first]) await sync();
  expect(await marksOn(first)).toEqual({ Дом: '#aabbcc', Сад: '#aabbcc' });
  expect(await marksOn(second)).toEqual({ Дом: '#112233' });
  expect([await first.names(), await second.names()]).toEqual([['home@mail.ru Дом'], ['home@mail.ru Дача']]);
});

test('an outdated server copy undoes nothing and causes no question', async () => {
  const { first } = await twoComputers();
  const earlier = repeated();
  service.next('GET /v1/vault', earlier.record);
  await first.rename('home', 'Новое имя');
  await first.sync();
  service.next('GET /v1/vault', earlier.replay);
  await first.sync();
  expect(await first.names()).toEqual(['home@mail.ru Новое имя']);
  await first.sync();
  expect((await first.publicState()).auto?.status).toBe('ready');
});
