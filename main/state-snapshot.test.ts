import { expect, test } from 'vitest';
import type { PublicDraft } from '../shared/compose/draft.ts';
import { createProfileInMemory } from '../tests/profile-in-memory.ts';
import { validateAccount } from './accounts/mail-account.ts';
import type { MailMutationJob } from './changes/mail-mutation.ts';
import { createStateSnapshot } from './state-snapshot.ts';
import { SYNC_ORIGIN } from './sync/service/sync-origin.ts';

const gmail = validateAccount({
  id: 'g',
  provider: 'gmail',
  email: 'anna@gmail.com',
  oauth: { clientId: 'c', refreshToken: 'r' },
});
const noDrafts = {
  enabled: true,
  ids: [],
  schedulingEnabled: true,
  managedImapScheduling: false,
  drafts: [],
  schedules: [],
};
/** Services without any data. */
const services = {
  version: '1.2.3',
  syncOrigin: SYNC_ORIGIN,
  mailOAuth: { hasConfiguration: () => true },
  accountSync: { publicState: async () => ({ email: '', connected: false }) },
  cloudMail: { capabilities: () => ({ providers: [] }) },
  reroutingNews: () => [],
  sharedSettings: {
    refresh() {},
    error: () => undefined,
    conflict: () => false,
    asked: () => [],
    mailboxAppearance: () => ({}),
  },
  sharedDrafts: async () => noDrafts,
  mutations: { jobsFor: () => [], status: () => ({ pending: 0, failed: 0 }) },
  localDrafts: () => [],
  localSchedules: () => [],
  secrets: {},
};

test('the page gets the data of the profile but no secrets', async () => {
  const { load } = createProfileInMemory({ accounts: [gmail], railFavoriteAccounts: ['gone', 'g'] });
  const { getState } = createStateSnapshot({ load, ...services });
  const state = await getState();
  expect(state).toEqual({
    accounts: [expect.objectContaining({ email: 'anna@gmail.com', authRequired: false })],
    drafts: [],
    sync: { email: '', connected: false },
    version: '1.2.3',
    withoutSyncService: true,
    mailMutations: { pending: 0, failed: 0 },
    mailConnections: { providers: [] },
    localMailReminders: true,
    mailboxAppearance: {},
    senderDisplayNames: {},
    offlineReading: false,
    scheduledMail: [],
    savedSearches: [],
    accountGroups: [],
    railFavoriteAccounts: ['g'],
    externalImagePreferences: {},
    folderAppearances: {},
  });
  expect(JSON.stringify(state)).not.toContain('refreshToken');
});

test('accounts show whether they need a sign-in and use the sync service; drafts are listed newest first', async () => {
  const linked = validateAccount({
    ...gmail,
    id: 'l',
    oauth: { clientId: 'c' },
    cloudConnection: { id: 'c', ownerId: 'u', status: 'connected', revision: 1 },
  });
  const draft = (id: string, updatedAt: string) => ({ id, updatedAt }) as PublicDraft;
  const { load } = createProfileInMemory({ accounts: [gmail, linked] });
  const { getState } = createStateSnapshot({
    load,
    ...services,
    syncOrigin: 'https://test.example',
    mailOAuth: { hasConfiguration: () => false },
    accountSync: {
      publicState: async () => ({ email: 'a@b.ru', connected: true, dataKeyUnavailable: true }),
    },
    localDrafts: () => [draft('local', '2025-07-01'), draft('new', '2025-07-02')],
    sharedDrafts: async () => ({ ...noDrafts, ids: ['l'], drafts: [draft('shared', '2025-07-01')] }),
  });
  const state = await getState();
  expect(state.accounts).toMatchObject([
    { id: 'g', authRequired: true },
    { id: 'l', sharedDrafts: true, sharedScheduling: true },
  ]);
  expect(state.drafts.map(({ id }) => id)).toEqual(['new', 'shared', 'local']);
  expect(state).toMatchObject({
    stagingSyncOrigin: 'https://test.example',
    sharedDraftError: expect.stringContaining('Ключ общих черновиков временно недоступен.'),
  });
});

test("a folder's badge is shown under its new name while the rename is queued", async () => {
  const mark = { emoji: '📁' };
  const folderAppearances = { g: { Проекты: mark, 'Проекты/2025': mark, Прочее: mark } };
  const { load } = createProfileInMemory({ accounts: [gmail], folderAppearances });
  const folderChange = { previousPath: 'Проекты', path: 'Работа', delimiter: '/', renamedPaths: [] };
  const jobs = [{ folderChange }, { folderChange: { ...folderChange, path: 'Нет' }, appliedAt: 1 }];
  const { getState } = createStateSnapshot({
    load,
    ...services,
    mutations: {
      jobsFor: () => jobs as unknown as MailMutationJob[],
      status: () => ({ pending: 1, failed: 0 }),
    },
  });
  expect((await getState()).folderAppearances.g).toEqual({ Работа: mark, 'Работа/2025': mark, Прочее: mark });
  expect((await load()).folderAppearances).toEqual(folderAppearances);
});

test('before the first mailbox the page is told that the keyring is missing', async () => {
  const secrets = { advice: async () => 'Установите связку ключей.' };
  const keyringAdvice = async (accounts: (typeof gmail)[]) => {
    const { load } = createProfileInMemory({ accounts });
    return (await createStateSnapshot({ load, ...services, secrets }).getState()).keyringAdvice;
  };
  expect(await keyringAdvice([])).toBe('Установите связку ключей.');
  expect(await keyringAdvice([gmail])).toBeUndefined();
});
