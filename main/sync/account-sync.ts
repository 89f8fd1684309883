import type { OperationTable } from '../../shared/bridge/operations.ts';
import { withoutAbsent } from '../../shared/records.ts';
import type { SyncPublicState } from '../../shared/sync/public-state.ts';
import { isIdentifier } from '../../shared/text.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { AccountSyncContext, AccountSyncSurroundings } from './account-sync-context.ts';
import type { AutoSyncState } from './server-copy/account-auto-sync.ts';
import { createAutomaticSync } from './server-copy/automatic-sync.ts';
import { createSignInChoice } from './server-copy/mailbox-choice.ts';
import { createTransfer } from './server-copy/transfer.ts';
import { createPendingPreview } from './server-copy/transfer-preview.ts';
import { SYNC_ORIGIN, validateSyncOrigin } from './service/sync-origin.ts';
import { createSyncTransport } from './service/sync-transport.ts';
import { createAccountHelp } from './session/account-help.ts';
import { createDataKeys } from './session/data-key.ts';
import { createDeviceSessions } from './session/device-sessions.ts';
import { createManagedKeyRefresh } from './session/managed-key-refresh.ts';
import { createSaveSession } from './session/save-session.ts';
import { createSessionKeeper, isExpired, sameSession } from './session/session-keeper.ts';
import { createSignIn } from './session/sign-in.ts';
import type { SyncSession } from './session/sync-session.ts';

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
  const keeper = createSessionKeeper({ load, mutate, ...service, onEnded: () => noteSession({}) });
  const transport = createSyncTransport({ ...service, fetchImpl, clearSession: keeper.clearSession });
  const context: AccountSyncContext = {
    ...given,
    ...service,
    ...keeper,
    ...transport,
    preview,
    chooseSignIn: createSignInChoice(given.testConnection),
    sessionChanged: noteSession,
    counters: { authGeneration: 0, autoGeneration: 0 },
  };

  const dataKeys = createDataKeys(context);
  const devices = createDeviceSessions(context);
  const { renewDeviceSession } = devices;
  const automatic = createAutomaticSync({
    context,
    renewDeviceSession,
    refreshManagedDataKey: () => refreshManagedDataKey(),
    runEnded: () => void publicState().then(runEnded),
  });
  const saveAuthenticatedSession = createSaveSession({ context, automatic, renewDeviceSession });
  const refreshManagedDataKey = createManagedKeyRefresh({ context, dataKeys, saveAuthenticatedSession });

  /** A transfer preview ends with the session that it was read for. */
  function noteSession(now: SyncSession): void {
    sessionChanged();
    const previewed = preview.current()?.remote?.session;
    if (previewed && !sameSession(previewed, now)) preview.clear();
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
      ...(auto && { auto: publicAutoState(auto, automatic.isRunning()) }),
    };
  }

  return {
    publicState,
    renewDeviceSession,
    clearSession: keeper.clearSession,
    startAutomaticSync: automatic.startAutomaticSync,
    syncMailboxChanges: automatic.syncMailboxChanges,
    serviceReturned: automatic.serviceReturned,
    request: transport.request,
    authGeneration: () => context.counters.authGeneration,

    operations: {
      ...createSignIn({ context, dataKeys, saveAuthenticatedSession }),
      ...createAccountHelp(context, refreshManagedDataKey),
      ...devices.operations,
      ...createTransfer(context),
      ...automatic.operations,

      async syncLogout() {
        context.counters.autoGeneration += 1;
        context.counters.authGeneration += 1;
        const session = await keeper.current();
        if (!session.token) return { revoked: true };
        // The local session ends even if the service can't be reached.
        await keeper.clearSession(session);
        if (isExpired(session)) return { revoked: true };
        try {
          await transport.request(session, '/v1/session', { method: 'DELETE' });
          return { revoked: true };
        } catch (error) {
          return { revoked: errorCode(error) === 'SYNC_SESSION_INVALID' };
        }
      },
    } satisfies Partial<OperationTable>,
  };
}

export type AccountSync = ReturnType<typeof createAccountSync>;

function publicAutoState(state: AutoSyncState, isRunning: boolean): NonNullable<SyncPublicState['auto']> {
  const { status, lastSynced, conflicts, settingsConflicts, error, retryAt } = state;
  return {
    status: isRunning ? 'syncing' : status,
    ...withoutAbsent({ lastSynced, conflicts, settingsConflicts, error, retryAt }),
  };
}
