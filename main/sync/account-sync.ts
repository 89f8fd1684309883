import type { OperationTable } from '../../shared/bridge/operations.ts';
import { withoutAbsent } from '../../shared/records.ts';
import type { SyncPublicState } from '../../shared/sync/public-state.ts';
import { isIdentifier } from '../../shared/text.ts';
import type { AccountSyncContext, AccountSyncSurroundings } from './account-sync-context.ts';
import { createAutomaticSync } from './server-copy/automatic-sync.ts';
import { createSignInChoice } from './server-copy/sign-in-choice.ts';
import { AUTO_INTERVAL_MS } from './server-copy/sync-attempt.ts';
import { createTransfer } from './server-copy/transfer.ts';
import { createPendingPreview } from './server-copy/transfer-preview.ts';
import { syncFailure } from './service/sync-failures.ts';
import { SYNC_ORIGIN, validateSyncOrigin } from './service/sync-origin.ts';
import { createSyncTransport } from './service/sync-transport.ts';
import { createAccountHelp } from './session/account-help.ts';
import { createDataKeys } from './session/data-key.ts';
import { createDeviceSessions } from './session/device-sessions.ts';
import { createManagedKeyRefresh } from './session/managed-key-refresh.ts';
import { createSaveSession } from './session/save-session.ts';
import { createSessionKeeper, isExpired } from './session/session-keeper.ts';
import { createSignIn } from './session/sign-in.ts';
import type { AutoSyncState, SyncSession } from './session/sync-session.ts';

type Dependencies = AccountSyncSurroundings & {
  fetchImpl: typeof fetch;
  syncOrigin?: string | undefined;
  runEnded?(state: SyncPublicState): void;
  sessionChanged?(): void;
};

export function createAccountSync(dependencies: Dependencies) {
  const { fetchImpl, syncOrigin, runEnded = () => {}, sessionChanged = () => {}, ...given } = dependencies;
  const { load, mutate } = given;
  const origin = validateSyncOrigin(syncOrigin);
  const isProduction = origin === SYNC_ORIGIN;
  const preview = createPendingPreview();
  const service = { origin, isProduction };
  const keeper = createSessionKeeper({ load, mutate, ...service, onEnded: noteSession });
  const transport = createSyncTransport({ ...service, fetchImpl, clearSession: keeper.clearSession });
  const context: AccountSyncContext = {
    ...given,
    ...service,
    ...keeper,
    ...transport,
    preview,
    chooseSignIn: createSignInChoice(given.testConnection),
    sessionChanged: noteSession,
  };

  const dataKeys = createDataKeys(context);
  const devices = createDeviceSessions(context);
  const { renewDeviceSession } = devices;
  const automatic = createAutomaticSync(context, () => void publicState().then(runEnded));
  const saveSession = createSaveSession({ context, syncNow: () => automatic.run(true), renewDeviceSession });
  const refreshManagedDataKey = createManagedKeyRefresh(context, dataKeys, saveSession);
  let isStarted = false;

  async function tick(): Promise<void> {
    renewDeviceSession().catch(() => {});
    await refreshManagedDataKey().catch(() => {});
    await automatic.run().catch(() => {});
  }

  function noteSession(): void {
    sessionChanged();
    // The reviewed copy was read for the former session.
    if (preview.current()?.remote) preview.clear();
  }

  async function publicState(): Promise<SyncPublicState> {
    const stored = await keeper.current();
    if (stored.token && isExpired(stored)) await keeper.clearSession(stored);
    const session = await keeper.current();
    const { email = '', token, userId, lastSynced, auto } = session;
    const parked = Object.values((await load()).savedSyncProfiles ?? {});
    const hasOtherMail = parked.some(({ accounts }) => Array.isArray(accounts) && accounts.length > 0);
    const { legacyCopy, dataKeyLocked, dataKeyUnavailable, managedDataKeys, managedDataKey } = session;
    return {
      email,
      connected: Boolean(token),
      ...(hasOtherMail && { hasOtherMail }),
      ...(token && userId && isIdentifier(userId) && { userId }),
      ...withoutAbsent({ lastSynced, legacyCopy, dataKeyLocked, dataKeyUnavailable }),
      ...withoutAbsent({ managedDataKeys, managedDataKey }),
      ...(auto && { auto: publicAutoState(auto, session, automatic.isRunning()) }),
    };
  }

  return {
    publicState,
    renewDeviceSession,
    clearSession: keeper.clearSession,
    syncMailboxChanges: automatic.syncMailboxChanges,
    serviceReturned: automatic.serviceReturned,
    request: transport.request,

    startAutomaticSync(): void {
      if (isStarted) return;
      isStarted = true;
      setTimeout(tick, 0).unref();
      setInterval(tick, AUTO_INTERVAL_MS).unref();
    },

    operations: {
      ...createSignIn(context, dataKeys, saveSession),
      ...createAccountHelp(context, refreshManagedDataKey),
      ...devices.operations,
      ...createTransfer(context),
      ...automatic.operations,

      async syncRunAuto() {
        await refreshManagedDataKey().catch(() => {});
        if ((await keeper.current()).dataKeyUnavailable) throw syncFailure('SYNC_DATA_KEY_UNAVAILABLE');
        await automatic.run(true);
      },
    } satisfies Partial<OperationTable>,
  };
}

export type AccountSync = ReturnType<typeof createAccountSync>;

function publicAutoState(
  { status, conflicts, settingsConflicts, error, retryAt }: AutoSyncState,
  { lastSynced }: SyncSession,
  isRunning: boolean,
): NonNullable<SyncPublicState['auto']> {
  return {
    status: isRunning ? 'syncing' : status,
    ...withoutAbsent({ lastSynced, conflicts, settingsConflicts, error, retryAt }),
  };
}
