import type { OperationTable } from '../../shared/bridge/operations.ts';
import { withoutAbsent } from '../../shared/records.ts';
import type { SyncPublicState } from '../../shared/sync/public-state.ts';
import { isIdentifier } from '../../shared/text.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { FileDialogs, OpenAddress } from '../shell/desktop-shell.ts';
import type { AutoSyncState } from './account-auto-sync.ts';
import { createAccountHelp } from './account-help.ts';
import type { AccountSyncContext } from './account-sync-context.ts';
import { createAutomaticSync } from './automatic-sync.ts';
import { createDataKeys } from './data-key.ts';
import { createDeviceSessions } from './device-sessions.ts';
import { createManagedKeyRefresh } from './managed-key-refresh.ts';
import { createSaveSession } from './save-session.ts';
import { createSessionKeeper, isExpired, sameSession } from './session-keeper.ts';
import { createSignIn } from './sign-in.ts';
import { SYNC_ORIGIN, validateSyncOrigin } from './sync-origin.ts';
import type { SyncSession } from './sync-session.ts';
import { createSyncTransport } from './sync-transport.ts';
import { createTransfer } from './transfer.ts';

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  dialogs: FileDialogs;
  fetchImpl: typeof fetch;
  openExternal: OpenAddress;
  syncOrigin?: string | undefined;
  /** The page has something new to show. The sections are those of the settings that came from the service. */
  settingsChanged?(sections: string[]): void;
  /** Automatic sync has done what it could for now. */
  runEnded?(state: SyncPublicState): void;
  /** After a session was saved or has ended. */
  sessionChanged?(): void;
  refreshConnectedMail?: AccountSyncContext['refreshConnectedMail'];
  carryMailbox?: AccountSyncContext['carryMailbox'];
  testConnection: AccountSyncContext['testConnection'];
};

/** The user's account at the sync service: who is signed in, and what travels between the computers. */
export function createAccountSync(dependencies: Dependencies) {
  const { load, mutate, dialogs, fetchImpl, openExternal, syncOrigin } = dependencies;
  const { settingsChanged = () => {}, runEnded = () => {}, sessionChanged = () => {} } = dependencies;
  const { refreshConnectedMail = async () => true, carryMailbox = () => {} } = dependencies;
  const origin = validateSyncOrigin(syncOrigin);
  const isProduction = origin === SYNC_ORIGIN;

  const keeper = createSessionKeeper({
    load,
    mutate,
    origin,
    isProduction,
    onEnded: () => noteSession({}),
  });
  const transport = createSyncTransport({
    origin,
    isProduction,
    fetchImpl,
    clearSession: keeper.clearSession,
  });
  const context: AccountSyncContext = {
    load,
    mutate,
    origin,
    isProduction,
    openExternal,
    sessionChanged: noteSession,
    refreshConnectedMail,
    carryMailbox,
    testConnection: dependencies.testConnection,
    ...keeper,
    ...transport,
    counters: { authGeneration: 0, autoGeneration: 0 },
  };

  const transfer = createTransfer({ context, dialogs, settingsChanged });
  const dataKeys = createDataKeys(context);
  const devices = createDeviceSessions(context);
  const { renewDeviceSession } = devices;
  const automatic = createAutomaticSync({
    context,
    hasPendingPreview: () => transfer.preview.current() !== undefined,
    renewDeviceSession,
    refreshManagedDataKey: () => refreshManagedDataKey(),
    settingsChanged,
    runEnded: () => void publicState().then(runEnded),
  });
  const saveAuthenticatedSession = createSaveSession({
    context,
    automatic,
    renewDeviceSession,
  });
  const refreshManagedDataKey = createManagedKeyRefresh({ context, dataKeys, saveAuthenticatedSession });
  const signIn = createSignIn({ context, dataKeys, saveAuthenticatedSession });

  /** A copy that was read for another session is no longer for the user to review. */
  function noteSession(now: SyncSession): void {
    sessionChanged();
    const previewed = transfer.preview.current()?.remote?.session;
    if (previewed && !sameSession(previewed, now)) transfer.preview.clear();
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
    /** For the poll of announcements. */
    request: transport.request,
    authGeneration: () => context.counters.authGeneration,

    operations: {
      ...signIn,
      ...createAccountHelp(context, refreshManagedDataKey),
      ...devices.operations,
      ...transfer.operations,
      ...automatic.operations,

      async syncLogout() {
        context.counters.autoGeneration += 1;
        context.counters.authGeneration += 1;
        const session = await keeper.current();
        if (!session.token) return { revoked: true };
        // Signed out here whatever the service says.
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
