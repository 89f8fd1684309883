import { expect, test, vi } from 'vitest';
import { wrapRecoveryVaultKey } from '../../../shared/sync/recovery-keys.ts';
import '../../../tests/quick-pass-phrases.ts';
import { createProfileInMemory } from '../../../tests/profile-in-memory.ts';
import { createMailDoors } from '../../../tests/stand-ins/mail-doors.ts';
import { refused } from '../../../tests/stand-ins/plays.ts';
import { keyState } from '../../../tests/sync-service/data-key.ts';
import { serverCopy } from '../../../tests/sync-service/server-copy.ts';
import { createSyncService, type SyncService } from '../../../tests/sync-service/sync-service.ts';
import { validateAccount } from '../../accounts/mail-account.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { createAccountSync } from '../account-sync.ts';
import { encryptedRemoteVault } from '../server-copy/server-copy.ts';
import { SYNC_ORIGIN } from '../service/sync-origin.ts';
import { deriveSyncCredentials } from './sync-password.ts';

const EMAIL = 'anna@example.org';
const PASSWORD = 'очень длинный пароль';
const DATA_KEY = Buffer.alloc(32, 9).toString('base64url');
const home = validateAccount({ id: 'home', provider: 'mailru', email: 'home@mail.ru', password: 'пароль' });

function computer(service: SyncService, initial: Partial<ProfileDocument> = {}) {
  const { load, mutate } = createProfileInMemory(initial);
  const { operations, publicState, syncMailboxChanges } = createAccountSync({
    load,
    mutate,
    fetchImpl: service.fetch,
    syncOrigin: service.origin,
    openExternal: async () => {},
    settingsChanged() {},
    refreshConnectedMail: async () => {},
    carryMailbox() {},
    testConnection: createMailDoors().testConnection,
    dialogs: { open: async () => [], save: async () => undefined },
  });
  const signIn = () => operations.syncAuth({ mode: 'login', email: EMAIL, password: PASSWORD });
  return { ...operations, publicState, syncMailboxChanges, load, mutate, signIn };
}

type Case = {
  /** How the service holds the data key. */
  holds: 'sealed' | 'sealed for another password' | 'locked' | 'kept';
  isOlder?: boolean;
  isKeptHere?: boolean;
  opens: boolean;
};
test.each<Case>([
  { holds: 'sealed', isOlder: true, opens: true },
  { holds: 'sealed', opens: true },
  { holds: 'sealed for another password', opens: false },
  { holds: 'sealed for another password', isKeptHere: true, opens: true },
  { holds: 'locked', isOlder: true, opens: false },
  { holds: 'locked', isKeptHere: true, opens: true },
  { holds: 'kept', opens: true },
])(
  'data with a key $holds (older service: $isOlder, key stored here: $isKeptHere) can be opened at sign-in: $opens',
  async ({ holds, isOlder = false, isKeptHere, opens }) => {
    const service = createSyncService({ managedDataKeys: !isOlder });
    const own = await deriveSyncCredentials(EMAIL, PASSWORD, service.origin);
    const user = service.addUser({ email: EMAIL, credential: own.password });
    const payload = await encryptedRemoteVault({ accounts: [home] }, DATA_KEY);
    Object.assign(serverCopy(user), { revision: 3, payload });
    const wrappingKey = holds === 'sealed' ? own.vaultKey : DATA_KEY;
    if (holds === 'kept') keyState(user).managed = DATA_KEY;
    else if (holds === 'locked') keyState(user).sealed = { status: 'locked' };
    else {
      const envelope = await wrapRecoveryVaultKey(EMAIL, wrappingKey, DATA_KEY);
      keyState(user).sealed = { status: 'wrapped', envelope };
    }
    const syncRecoveryKey = { ownerId: user.id, serverUrl: service.origin, vaultKey: DATA_KEY };
    const here = computer(service, isKeptHere ? { syncRecoveryKey } : {});
    await here.signIn();
    await here.syncRunAuto();
    const { accounts, sync } = await here.load();
    expect(accounts.map(({ email }) => email)).toEqual(opens ? [home.email] : []);
    expect(sync).toMatchObject(opens ? { vaultKey: DATA_KEY } : { dataKeyLocked: true });
    expect(serverCopy(user).payload).toBe(payload);
    expect(service.malformed).toEqual([]);
  },
);

test("a data key that the service can't return at sign-in is fetched by a later sync", async () => {
  const service = createSyncService();
  const { password } = await deriveSyncCredentials(EMAIL, PASSWORD, service.origin);
  keyState(service.addUser({ email: EMAIL, credential: password })).managed = DATA_KEY;
  const here = computer(service, { accounts: [home] });
  const restore = service.always('POST /v1/account/data-key', refused(503));
  await here.signIn();
  await expect(here.syncRunAuto()).rejects.toThrow('Не удалось получить ключ облачных данных.');
  expect(await here.publicState()).toMatchObject({ connected: true, dataKeyUnavailable: true });
  restore();
  await here.syncRunAuto();
  expect(await here.publicState()).toMatchObject({ managedDataKey: true, auto: { status: 'ready' } });
  expect((await here.load()).sync).not.toHaveProperty('dataKeyUnavailable');
});

test('a data key that the service takes over later leaves a paused sync and an open review alone', async () => {
  const service = createSyncService();
  const here = computer(service, { accounts: [home] });
  service.next('PUT /v1/account/data-key', refused(503));
  await here.syncAuth({ mode: 'register', email: EMAIL, password: PASSWORD });
  await here.syncConfigureAuto({ enabled: false });
  const { id } = await here.syncPull();
  await here.requestSyncPasswordRecovery({ email: EMAIL });
  expect(await here.publicState()).toMatchObject({ managedDataKey: true });
  expect(await here.publicState()).not.toHaveProperty('auto');
  expect(await here.applyTransfer({ id, replaceEmails: [] })).toMatchObject({ kept: 1 });
});

test('a sync that began before the data key changed seals nothing with the former key', async () => {
  const service = createSyncService();
  const here = computer(service);
  service.next('PUT /v1/account/data-key', refused(503));
  await here.syncAuth({ mode: 'register', email: EMAIL, password: PASSWORD });
  keyState(service.user(EMAIL)).managed = DATA_KEY;
  await here.mutate(({ accounts }) => void accounts.push(home));
  const late = service.hold('GET /v1/vault');
  const running = here.syncMailboxChanges();
  await late.done;
  const renewing = here.syncRunAuto();
  await vi.waitFor(async () => expect((await here.load()).sync).toMatchObject({ vaultKey: DATA_KEY }));
  late.release();
  await Promise.all([running, renewing]);
  const other = computer(service);
  await other.signIn();
  expect((await other.load()).accounts).toMatchObject([{ email: home.email }]);
});

test('neither a sign-in nor a renewed data key stores a session after the user has signed out', async () => {
  const service = createSyncService();
  const { password } = await deriveSyncCredentials(EMAIL, PASSWORD, service.origin);
  keyState(service.addUser({ email: EMAIL, credential: password })).managed = DATA_KEY;
  const here = computer(service);
  service.next('POST /v1/account/data-key', refused(503));
  await here.signIn();
  expect(await here.publicState()).toMatchObject({ dataKeyUnavailable: true });
  for (const begin of [here.syncRunAuto, here.signIn]) {
    const late = service.hold('GET /v1/vault');
    const running = begin().catch(() => {});
    await late.done;
    await here.syncLogout();
    late.release();
    await running;
    expect(await here.publicState()).toEqual({ email: EMAIL, connected: false });
  }
});

test('an account of an earlier version is upgraded when its copy can be opened or is replaced by the user', async () => {
  const service = createSyncService({ origin: SYNC_ORIGIN });
  const user = service.addUser({ email: EMAIL, credential: PASSWORD, credentialVersion: 1 });
  const legacyPassphrase = 'прежняя фраза';
  const payload = await encryptedRemoteVault({ accounts: [home] }, legacyPassphrase);
  Object.assign(serverCopy(user), { revision: 3, payload });

  const stranger = computer(service, { accounts: [home] });
  await stranger.signIn();
  expect(await stranger.publicState()).toMatchObject({ connected: true, legacyCopy: true });
  await expect(stranger.syncPush()).rejects.toThrow('Обновите серверную копию');
  expect(serverCopy(user).payload).toBe(payload);

  // The replacement has succeeded even if the service fails right after it.
  service.next('GET /v1/vault', refused(503));
  await stranger.syncReplaceLegacyCopy();
  expect(user.credentialVersion).toBe(2);
  expect((await stranger.publicState()).legacyCopy).toBeUndefined();

  Object.assign(user, { credentialVersion: 1, credential: PASSWORD, data: { generation: 'old' } });
  Object.assign(serverCopy(user), { revision: 3, payload });
  const known = computer(service, { sync: { serverUrl: SYNC_ORIGIN, email: EMAIL, legacyPassphrase } });
  await known.signIn();
  expect(user.credentialVersion).toBe(2);
  expect((await known.load()).accounts).toHaveLength(1);

  // A fake service can't get at the password by asking for the old sign-in again.
  Object.assign(user, { credentialVersion: 1, credential: PASSWORD });
  await known.syncLogout();
  service.requests.length = 0;
  await expect(known.signIn()).rejects.toThrow('Нужно обновить аккаунт синхронизации.');
  expect(JSON.stringify(service.requests)).not.toContain(PASSWORD);
  expect(service.malformed).toEqual([]);
});
