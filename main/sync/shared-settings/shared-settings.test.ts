import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { lost, refused, unreachable } from '../../../tests/stand-ins/plays.ts';
import { createSyncDevice, type SyncDevice } from '../../../tests/sync-device.ts';
import { createSyncService, type SyncService } from '../../../tests/sync-service/sync-service.ts';
import { workspaceDocument } from '../../../tests/sync-service/workspace-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { writePortableAppearance } from '../../settings/portable-appearance.ts';
import { sealSharedDocument } from './sealed-settings.ts';

const READ = 'GET /v1/workspace';
const WRITE = 'PUT /v1/workspace';
const SEARCH = '00000000-0000-4000-8000-000000000021';
const GROUP = '00000000-0000-4000-8000-000000000011';

let service: SyncService;
let [here, there] = [] as unknown as [SyncDevice, SyncDevice];
beforeEach(() => {
  service = createSyncService();
  here = createSyncDevice(service, 'a');
  there = createSyncDevice(service, 'b');
});
afterEach(() => {
  expect(service.malformed).toEqual([]);
  vi.useRealTimers();
});

const routes = () => service.requests.map(({ route }) => route);
const search = (query: string) => (profile: ProfileDocument) => {
  profile.savedSearches = [{ id: SEARCH, name: 'Счета', criteria: { folder: 'INBOX', query } }];
};
const query = async ({ load }: SyncDevice) => (await load()).savedSearches?.[0]?.criteria.query;

/** Both sides have changed one search, and this computer knows it. */
async function disagree() {
  await here.edit(search('счёт'));
  await here.settings.refresh();
  await there.settings.refresh();
  await there.mutate(search('отчёт'));
  await there.settings.refresh(true);
  await here.mutate(search('договор'));
  await here.settings.refresh(true);
}

test.each([
  { side: 'windows', kept: 'договор' },
  { side: 'browser', kept: 'отчёт' },
])(
  'if both changed the same setting, the user decides while the others are synced: $side',
  async ({ side, kept }) => {
    await disagree();
    await there.mutate((profile) => void writePortableAppearance(profile, { theme: 'dark' }));
    await there.settings.refresh(true);
    await here.settings.refresh(true);
    expect((await here.load()).appearance?.theme).toBe('dark');
    const { settings } = here;
    expect(settings.error(await here.load())).toBe(
      'Настройки почты изменились в Windows и браузере. Оба варианта сохранены.',
    );
    expect(settings.conflict(await here.load())).toBe(true);
    expect([await query(here), await query(there)]).toEqual(['договор', 'отчёт']);

    await settings.operations.resolveWorkspaceConflict(side);
    await there.settings.refresh(true);
    expect([await query(here), await query(there)]).toEqual([kept, kept]);
    expect([settings.error(await here.load()), settings.conflict(await here.load())]).toEqual([
      undefined,
      false,
    ]);
  },
);

test('a choice between two versions is refused if they have changed since the question', async () => {
  const { operations } = here.settings;
  const stale = 'Настройки почты изменились. Проверьте актуальные данные и повторите действие.';
  await expect(operations.resolveWorkspaceConflict('windows')).rejects.toThrow(stale);
  await expect(operations.resolveWorkspaceConflict('both')).rejects.toThrow(
    'Выберите версию настроек почты.',
  );
  await disagree();
  await there.mutate(search('акт'));
  await there.settings.refresh(true);
  await expect(operations.resolveWorkspaceConflict('windows')).rejects.toThrow('Оба варианта сохранены');
  expect(await query(here)).toBe('договор');
  await operations.resolveWorkspaceConflict('windows');
  await there.settings.refresh(true);
  expect(await query(there)).toBe('договор');
});

test('the first answer counts, even if the question came together with other changes', async () => {
  await here.edit(search('счёт'));
  for (const { settings } of [here, there]) await settings.refresh(true);
  await there.mutate((profile) => {
    search('отчёт')(profile);
    profile.savedSearches?.push({ id: GROUP, name: 'Акты', criteria: { folder: 'INBOX', query: 'акт' } });
  });
  await there.settings.refresh(true);
  await here.mutate(search('договор'));
  await here.settings.refresh(true);
  expect((await here.load()).savedSearches).toHaveLength(2);
  await here.settings.operations.resolveWorkspaceConflict('windows');
  expect(await query(here)).toBe('договор');
});

test('a deleted signature stays for a mailbox of this computer alone, and returns when a shared one chooses it', async () => {
  const blocks = [{ type: 'text', text: 'Анна', style: 'normal' } as const];
  const chosenFor = (...accounts: string[]) => {
    const choice = { templateId: SEARCH, title: '', website: '', personalUrl: '' };
    return (profile: ProfileDocument) => {
      profile.mailSignatures = {
        templates: [{ id: SEARCH, name: 'Личная', blocks }],
        accounts: Object.fromEntries(accounts.map((id) => [id, choice])),
        groups: {},
      };
    };
  };
  await here.mutate(chosenFor('a-own'));
  for (const { settings } of [here, there]) await settings.refresh(true);
  expect((await there.load()).mailSignatures?.templates).toHaveLength(1);
  await there.mutate((profile) => void Object.assign(profile.mailSignatures ?? {}, { templates: [] }));
  for (const { settings } of [there, here, there]) await settings.refresh(true);
  expect((await there.load()).mailSignatures?.templates).toEqual([]);

  await here.mutate(chosenFor('a-own', 'a-1'));
  for (const { settings } of [here, there, here]) await settings.refresh(true);
  expect((await here.load()).mailSignatures?.accounts).toHaveProperty('a-1.templateId', SEARCH);
  const { templates, accounts } = (await there.load()).mailSignatures ?? {};
  expect(templates).toMatchObject([{ name: 'Личная', blocks }]);
  expect(accounts).toHaveProperty('b-1.templateId', SEARCH);
});

test('two computers can give different searches the same name', async () => {
  for (const { settings } of [here, there]) await settings.refresh(true);
  const start = `${'Счета '.repeat(12)}для`;
  for (const [index, { mutate }] of [here, there].entries()) {
    const criteria = { folder: 'INBOX', query: `${index}` };
    const id = [SEARCH, GROUP][index] ?? '';
    await mutate(
      (profile) => void Object.assign(profile, { savedSearches: [{ id, name: `${start}📁`, criteria }] }),
    );
  }
  for (const { settings } of [here, there, here]) await settings.refresh(true);
  for (const { load, settings } of [here, there]) {
    const profile = await load();
    expect(profile.savedSearches?.map(({ name }) => name)).toEqual([`${start} (2)`, `${start}📁`]);
    expect(settings.error(profile)).toBeUndefined();
  }
});

test('equal groups and searches of two computers are merged, and groups containing each other are separated', async () => {
  const set = (computer: string, accountIds: string[]) => (profile: ProfileDocument) => {
    const [outer, inner, search] = [1, 2, 3].map(
      (number) => `00000000-0000-4000-8000-0000000000${computer}${number}`,
    );
    profile.accountGroups = [
      { id: inner ?? '', name: 'Счета', parentId: outer ?? '', accountIds: [] },
      { id: outer ?? '', name: 'Работа', parentId: null, accountIds },
    ];
    profile.savedSearches = [
      { id: search ?? '', name: 'Счета', criteria: { folder: 'INBOX', query: 'счёт', groupId: inner ?? '' } },
    ];
  };
  await here.mutate(set('a', ['a-2', 'a-1', 'a-own']));
  await there.mutate(set('b', ['b-1', 'b-2']));
  for (const { settings } of [here, there, here]) await settings.refresh(true);
  const [inner, outer] = (await here.load()).accountGroups ?? [];
  for (const { load, settings } of [here, there]) {
    const profile = await load();
    expect(profile.accountGroups).toMatchObject([{ id: inner?.id, parentId: outer?.id }, { id: outer?.id }]);
    expect(profile.savedSearches).toMatchObject([{ criteria: { groupId: inner?.id } }]);
    expect(settings.error(profile)).toBeUndefined();
  }

  const put = ({ mutate }: SyncDevice, index: number, parentId: string | null | undefined) =>
    mutate(({ accountGroups }) => void Object.assign(accountGroups?.[index] ?? {}, { parentId }));
  await put(here, 0, null);
  for (const { settings } of [here, there]) await settings.refresh(true);
  await put(here, 1, inner?.id);
  await put(there, 0, outer?.id);
  for (const { settings } of [here, there, here]) await settings.refresh(true);
  const parents = async ({ load }: SyncDevice) =>
    (await load()).accountGroups?.map(({ parentId }) => parentId);
  expect(await parents(here)).toContain(null);
  expect(await parents(here)).toEqual(await parents(there));
  for (const { load, settings } of [here, there]) expect(settings.error(await load())).toBeUndefined();
});

test('the page learns that a group has taken the id of an equal one of another computer', async () => {
  for (const { settings } of [here, there]) await settings.refresh(true);
  for (const [index, device] of [here, there].entries()) {
    const group = { id: [GROUP, SEARCH][index] ?? '', name: 'Работа', parentId: null, accountIds: [] };
    await device.mutate((profile) => void Object.assign(profile, { accountGroups: [group] }));
    device.changes = 0;
    await device.settings.refresh(true);
  }
  expect((await there.load()).accountGroups).toMatchObject([{ id: GROUP }]);
  expect([here.changes, there.changes]).toEqual([0, 1]);
});

test('a group can be deleted even if it contains a mailbox that only other computers have', async () => {
  await here.mutate((profile) => {
    profile.accountGroups = [{ id: GROUP, name: 'Работа', parentId: null, accountIds: ['a-1', 'a-2'] }];
  });
  await there.mutate(({ accounts }) => void accounts.splice(1, 1));
  for (const { settings } of [here, there]) await settings.refresh(true);
  await there.mutate((profile) => void Object.assign(profile, { accountGroups: [] }));
  for (const { settings } of [there, here]) await settings.refresh(true);
  for (const { load, settings } of [there, here]) {
    const profile = await load();
    expect([profile.accountGroups, settings.error(profile)]).toEqual([[], undefined]);
  }
});

test("computers with different mailboxes don't change the positions of the others' mailboxes", async () => {
  for (const [device, missing] of [
    [here, 'a-2'],
    [there, 'b-1'],
  ] as const) {
    await device.mutate((profile) => {
      profile.accounts = profile.accounts.filter(({ id }) => id !== missing);
      const accountIds = profile.accounts.map(({ id }) => id).filter((id) => !id.endsWith('own'));
      profile.railFavoriteAccounts = accountIds;
      profile.accountGroups = [{ id: GROUP, name: 'Работа', parentId: null, accountIds }];
    });
  }
  for (const { settings } of [there, here, there, here]) await settings.refresh(true);
  const requests = service.requests.length;
  for (const { settings } of [there, here]) await settings.refresh(true);
  expect(routes().slice(requests)).toEqual([READ, READ]);
});

test('a job title in a signature is synced even if no template exists', async () => {
  const title = async ({ load }: SyncDevice) =>
    Object.values((await load()).mailSignatures?.accounts ?? {}).map((fields) => fields.title);
  await here.mutate((profile) => {
    const fields = { title: 'Директор', website: '', personalUrl: '' };
    profile.mailSignatures = { templates: [], accounts: { 'a-1': fields }, groups: {} };
  });
  for (const { settings } of [here, there, there, here]) await settings.refresh(true);
  expect([await title(here), await title(there)]).toEqual([['Директор'], ['Директор']]);
});

test('a search that two devices use for different mailboxes is stored once', async () => {
  const searchIn = (accountId: string) => (profile: ProfileDocument) => {
    profile.savedSearches = [
      { id: SEARCH, name: 'Счета', criteria: { folder: 'INBOX', query: 'счёт', accountId } },
    ];
  };
  await there.mutate(searchIn('b-2'));
  await there.settings.refresh(true);
  await here.mutate((profile) => {
    profile.accounts = profile.accounts.filter(({ id }) => id !== 'a-2');
    searchIn('a-1')(profile);
  });
  for (const { settings } of [here, there]) await settings.refresh(true);
  expect(there.settings.error(await there.load())).toBeUndefined();
});

test('many requests during a sync cause one more sync, and the page causes at most one every half minute', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  await here.settings.refresh(true);
  const late = service.hold(READ);
  const run = here.settings.refresh(true);
  await late.done;
  for (let count = 0; count < 5; count += 1) void here.settings.refresh(true);
  const before = service.requests.length;
  late.release();
  await run;
  await here.settings.refresh();
  expect(service.requests.length).toBe(before + 1);
  vi.advanceTimersByTime(29_999);
  await here.settings.refresh();
  expect(service.requests.length).toBe(before + 1);
  vi.advanceTimersByTime(1);
  await here.settings.refresh();
  expect(service.requests.length).toBe(before + 2);
});

test.each([
  { play: refused(409), error: 'Оба варианта сохранены', writes: 3 },
  { play: refused(503), error: 'Не удалось синхронизировать настройки почты', writes: 1 },
  { play: refused(404), error: undefined, writes: 1 },
])('if the service keeps refusing, the profile stays unchanged: $error', async ({ play, error, writes }) => {
  service.always(WRITE, play);
  await here.mutate(search('счёт'));
  const before = await here.load();
  await here.settings.refresh(true);
  expect(routes().filter((route) => route === WRITE)).toHaveLength(writes);
  const { sharedSettingsUnanswered: _, ...after } = await here.load();
  expect(after).toEqual(before);
  const text = here.settings.error(before);
  if (error) expect(text).toContain(error);
  else expect(text).toBeUndefined();
});

test('the profile can be changed while the service is slow to answer', async () => {
  await here.mutate(search('счёт'));
  const late = service.hold(WRITE);
  const run = here.settings.refresh(true);
  await late.done;
  await here.mutate(search('отчёт'));
  late.release();
  await run;
  await here.settings.refresh(true);
  await there.settings.refresh(true);
  expect(await query(there)).toBe('отчёт');
});

test.each([
  { why: 'another user owns the stored settings', sync: {}, ownerId: 'other', runs: true },
  { why: 'the server copy is still to be taken over', sync: { remoteNeedsPull: true }, runs: false },
  { why: 'the data key is locked', sync: { dataKeyLocked: true, vaultKey: undefined }, runs: false },
  { why: 'nobody is signed in', sync: { token: '' }, runs: false },
])('nothing is shared when $why', async ({ sync, ownerId, runs }) => {
  await here.mutate((profile) => {
    Object.assign(profile.sync ?? {}, sync);
    search('счёт')(profile);
    if (ownerId) profile.workspaceSync = { ownerId, agreed: { local: {}, remote: {} } };
  });
  const before = await here.load();
  await here.settings.refresh(true);
  expect(routes()).toEqual(runs ? [READ] : []);
  expect(await here.load()).toBe(before);
  expect(here.settings.conflict(before)).toBe(false);
});

test("after a data reset the service's settings apply, and groups that only this computer has are kept", async () => {
  await there.edit(search('счёт'));
  await there.settings.refresh(true);
  const own = { id: GROUP, name: 'Только здесь', parentId: null, accountIds: ['a-own'] };
  await here.mutate((profile) => {
    search('отчёт')(profile);
    profile.accountGroups = [own];
    profile.railFavoriteAccounts = ['a-own', 'a-1'];
    Object.assign(profile.sync ?? {}, { dataGeneration: 'new' });
    const ownerId = profile.sync?.userId ?? '';
    profile.workspaceSync = { ownerId, agreed: { local: {}, remote: {} }, dataGeneration: 'old' };
  });
  await here.settings.refresh(true);
  const profile = await here.load();
  expect(await query(here)).toBe('счёт');
  expect(profile).toMatchObject({
    accountGroups: [own],
    railFavoriteAccounts: ['a-own'],
    workspaceSync: { dataGeneration: 'new' },
  });
  const requests = service.requests.length;
  await here.settings.refresh(true);
  expect(routes().slice(requests)).toEqual([READ]);
});

test('a group deleted on another computer is kept for a mailbox that only this computer has', async () => {
  await here.mutate((profile) => {
    profile.accountGroups = [{ id: GROUP, name: 'Работа', parentId: null, accountIds: ['a-1', 'a-own'] }];
  });
  for (const { settings } of [here, there]) await settings.refresh(true);
  await there.mutate((profile) => {
    profile.accountGroups = [];
    search('счёт')(profile);
  });
  for (const { settings } of [there, here, there, here]) await settings.refresh(true);
  expect((await here.load()).accountGroups).toMatchObject([{ name: 'Работа', accountIds: ['a-own'] }]);
  expect((await there.load()).accountGroups).toEqual([]);
  expect([await query(here), here.settings.error(await here.load())]).toEqual(['счёт', undefined]);
});

test("a mailbox's appearance and sender name are synced as soon as they are saved", async () => {
  const { setMailboxAppearance, setSenderDisplayName } = here.settings.operations;
  await setMailboxAppearance({ accountId: 'a-1', appearance: { name: ' Работа ', emoji: '' }, base: {} });
  expect(await setSenderDisplayName({ accountId: 'a-1', displayName: ' Анна ', base: '' })).toBe('Анна');
  await there.settings.refresh(true);
  const profile = await there.load();
  expect(there.settings.mailboxAppearance(profile)).toEqual({ 'b-1': { name: 'Работа', emoji: '' } });
  expect(profile.senderDisplayNames).toEqual({ 'b-1': 'Анна' });

  const changedElsewhere = { accountId: 'b-1', appearance: { name: 'Дом' }, base: {} };
  await expect(there.settings.operations.setMailboxAppearance(changedElsewhere)).rejects.toThrow(
    'Оформление ящика изменилось на другом устройстве. Откройте сохранённую версию.',
  );
  await expect(setMailboxAppearance({ ...changedElsewhere, accountId: 'a-own' })).rejects.toThrow(
    'Чтобы сохранить оформление, войдите в Velmora Sync',
  );
});

test('a mailbox keeps its settings when it is connected again under another id', async () => {
  await here.mutate((profile) => {
    profile.folderAppearances = { 'a-1': { Счета: { color: '#aabbcc' } } };
    profile.railFavoriteAccounts = ['a-1'];
  });
  for (const { settings } of [here, there]) await settings.refresh(true);
  for (const { mutate } of [here, there]) {
    await mutate(({ accounts: [{ cloudConnection } = {}] }) => {
      if (cloudConnection) cloudConnection.id = '00000000-0000-4000-8000-000000000009';
    });
  }
  for (const { settings } of [here, there, here]) await settings.refresh(true);
  for (const [id, { load }] of [['a-1', here] as const, ['b-1', there] as const]) {
    const { folderAppearances, railFavoriteAccounts } = await load();
    expect(folderAppearances).toEqual({ [id]: { Счета: { color: '#aabbcc' } } });
    expect(railFavoriteAccounts).toEqual([id]);
  }
});

test("an appearance that can't be synced is kept with a message and sent later", async () => {
  const online = service.always(READ, unreachable());
  const look = { accountId: 'a-1', appearance: { color: '#aabbcc' }, base: {} };
  await expect(here.settings.operations.setMailboxAppearance(look)).rejects.toThrow(
    'Оформление сохранено на этом компьютере. Проверьте подключение к Velmora Sync.',
  );
  online();
  await here.settings.refresh(true);
  await there.settings.refresh(true);
  expect(there.settings.mailboxAppearance(await there.load())).toEqual({ 'b-1': { color: '#aabbcc' } });
});

test('repeatedly lost answers are never mistaken for a change by another device', async () => {
  await here.edit(search('счёт'));
  await here.settings.refresh(true);
  for (const [text, play] of [
    ['один', lost],
    ['два', unreachable('ECONNRESET')],
    ['три', unreachable('ECONNRESET')],
  ] as const) {
    await here.mutate(search(text));
    service.next(WRITE, play);
    await here.settings.refresh(true);
  }
  await here.mutate(search('четыре'));
  await here.settings.refresh(true);
  await there.settings.refresh(true);
  expect(here.settings.error(await here.load())).toBeUndefined();
  expect(await query(there)).toBe('четыре');
});

test.each([
  { what: 'an earlier document', isEmpty: false },
  { what: 'no document any more', isEmpty: true },
])('a service with $what neither deletes settings nor restores deleted ones', async ({ isEmpty }) => {
  const deleted = '00000000-0000-4000-8000-000000000012';
  const setGroups = (...ids: string[]) =>
    here.mutate((profile) => {
      profile.accountGroups = ids.map((id) => ({ id, name: id, parentId: null, accountIds: [] }));
    });
  const groups = async ({ load }: SyncDevice) => (await load()).accountGroups?.map(({ id }) => id).sort();
  const record = workspaceDocument(service.user('anna@example.org'));
  const backup = isEmpty ? { ...record } : undefined;
  await setGroups(GROUP, deleted);
  for (const { settings } of [here, there]) await settings.refresh(true);
  const earlier = backup ?? { ...record };
  await setGroups(GROUP, SEARCH);
  for (const { settings } of [here, there]) await settings.refresh(true);

  Object.assign(record, earlier);
  for (const { settings } of [there, here, there]) await settings.refresh(true);
  for (const device of [here, there]) {
    expect(await groups(device)).toEqual([GROUP, SEARCH]);
    expect(device.settings.error(await device.load())).toBeUndefined();
  }
});

test('an older document with later changes by others deletes no settings', async () => {
  await here.edit(search('счёт'));
  for (const { settings } of [here, there]) await settings.refresh(true);
  const record = workspaceDocument(service.user('anna@example.org'));
  const { sync = {} } = await here.load();
  const revision = record.revision + 1;
  const payload = await sealSharedDocument({ appearance: { theme: 'dark' } }, sync, revision);
  Object.assign(record, { revision, payload });
  for (const { settings } of [here, there]) await settings.refresh(true);
  for (const device of [here, there]) {
    expect(await device.load()).toMatchObject({ appearance: { theme: 'dark' } });
    expect(await query(device)).toBe('счёт');
  }
});

test("devices that continue from an older document don't delete settings they never had", async () => {
  const setGroups =
    (...names: string[]) =>
    (profile: ProfileDocument) => {
      profile.accountGroups = names.map((name, index) => {
        return { id: [GROUP, SEARCH][index] ?? '', name, parentId: null, accountIds: [] };
      });
    };
  await here.mutate(setGroups('Дом'));
  for (const { settings } of [here, there]) await settings.refresh(true);
  const record = workspaceDocument(service.user('anna@example.org'));
  const backup = { ...record };
  await here.mutate(setGroups('Семья'));
  await here.settings.refresh(true);
  Object.assign(record, backup);
  for (const name of ['Дача', 'Двор', 'Сад']) {
    await there.mutate(setGroups('Дом', name));
    await there.settings.refresh(true);
  }

  await here.settings.refresh(true);
  expect(here.settings.conflict(await here.load())).toBe(true);
  await here.settings.operations.resolveWorkspaceConflict('windows');
  await there.settings.refresh(true);
  for (const { load } of [here, there]) {
    expect((await load()).accountGroups?.map(({ name }) => name)).toEqual(['Семья', 'Сад']);
  }
});

test('the data generation reported at the first sign-in is not mistaken for a data reset', async () => {
  await here.edit(search('счёт'));
  await here.settings.refresh(true);
  await here.mutate((profile) => {
    search('отчёт')(profile);
    Object.assign(profile.sync ?? {}, { dataGeneration: 'first' });
  });
  await here.settings.refresh(true);
  expect(await query(here)).toBe('отчёт');
  expect((await here.load()).workspaceSync?.dataGeneration).toBe('first');
});
