import { UserError } from '../../../shared/user-error.ts';
import type { AccountSyncContext } from '../account-sync-context.ts';
import type { AutomaticSync } from '../server-copy/automatic-sync.ts';
import { keepBaselines, startAuto } from '../server-copy/baselines.ts';
import type { ServerCopy } from '../server-copy/server-copy.ts';
import { isExpired } from './session-keeper.ts';
import { activateSyncProfile, noteDerivedCredential } from './sync-profiles.ts';
import type { SyncSession } from './sync-session.ts';

/** Stores the session in the profile if no other sign-in has begun since. */
export type SaveSession = (
  session: SyncSession,
  remote: ServerCopy,
  generation: number,
  replacedToken?: string,
) => Promise<void>;

type Dependencies = {
  context: AccountSyncContext;
  automatic: Pick<AutomaticSync, 'isStarted' | 'runForced'>;
  renewDeviceSession(): Promise<void>;
};

export function createSaveSession(dependencies: Dependencies): SaveSession {
  const { context, automatic, renewDeviceSession } = dependencies;
  const { mutate, origin, counters, sessionChanged, refreshConnectedMail } = context;

  return async (session, remote, generation, replacedToken) => {
    const isCurrent = () => counters.authGeneration === generation;
    const isHeldBack = Boolean(session.dataKeyLocked || session.dataKeyUnavailable);
    const hasNewSettings = await mutate((profile) => {
      const previous = profile.sync ?? {};
      const isReplaced = replacedToken !== undefined && previous.token !== replacedToken;
      if (!isCurrent() || isExpired(session) || isReplaced) {
        throw new UserError('Вход в аккаунт синхронизации прерван. Повторите вход.');
      }
      keepBaselines(profile, previous);
      activateSyncProfile(profile, { email: session.email ?? '', userId: session.userId });
      profile.syncProfileOrigin = origin;
      if (!session.legacyCopy) noteDerivedCredential(profile, session.email ?? '');
      if (session.managedDataKey) delete profile.syncRecoveryKey;
      profile.sync = {
        ...session,
        revision: remote.revision,
        remoteNeedsPull: remote.payload !== null || isHeldBack,
      };
      if (!session.legacyCopy && !isHeldBack) startAuto(profile);
      return (
        !isHeldBack &&
        Boolean(session.dataGeneration) &&
        profile.workspaceSync?.dataGeneration !== session.dataGeneration
      );
    });

    sessionChanged(session);
    renewDeviceSession().catch(() => {});
    if (isCurrent() && hasNewSettings) await refreshConnectedMail({ refreshSharedSettings: true });
    const runsByItself = automatic.isStarted() || session.managedDataKey;
    if (isCurrent() && runsByItself && !session.legacyCopy && !isHeldBack) await automatic.runForced();
    // Settings can be shared only after this run. Later changes are newer than those of the others.
    if (isCurrent()) await refreshConnectedMail({ refreshSharedSettings: session.managedDataKey === true });
  };
}
