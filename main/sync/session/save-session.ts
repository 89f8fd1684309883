import { UserError } from '../../../shared/user-error.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { AccountSyncContext } from '../account-sync-context.ts';
import { keepDataKey } from './data-key.ts';
import { isExpired } from './session-keeper.ts';
import { activateSyncProfile, noteDerivedCredential } from './sync-profiles.ts';
import type { SyncSession } from './sync-session.ts';

/** Stores a new session, or one whose data key has changed, unless the user has done something else since. */
export type SaveSession = (
  session: SyncSession,
  isCurrent: (profile: ProfileDocument) => boolean,
) => Promise<void>;

type Dependencies = {
  context: AccountSyncContext;
  syncNow(): Promise<void>;
  renewDeviceSession(): Promise<void>;
};

export function createSaveSession({ context, syncNow, renewDeviceSession }: Dependencies): SaveSession {
  const { mutate, origin, sessionChanged, refreshConnectedMail } = context;

  return async ({ auto: _former, ...session }, isCurrent) => {
    const { email = '', userId, vaultKey, legacyCopy, managedDataKey, dataGeneration } = session;
    const canSync = vaultKey !== undefined && !legacyCopy;
    const hasNewSettings = await mutate((profile) => {
      if (!isCurrent(profile) || isExpired(session)) {
        throw new UserError('Вход в аккаунт синхронизации прерван. Повторите вход.');
      }
      keepDataKey(profile);
      activateSyncProfile(profile, { email, userId });
      profile.syncProfileOrigin = origin;
      if (!legacyCopy) noteDerivedCredential(profile, email);
      if (managedDataKey) delete profile.syncRecoveryKey;
      profile.sync = { ...session, ...(canSync && { auto: { status: 'ready' } }) };
      return canSync && dataGeneration && profile.workspaceSync?.dataGeneration !== dataGeneration;
    });

    sessionChanged();
    renewDeviceSession().catch(() => {});
    if (hasNewSettings) await refreshConnectedMail({ refreshSharedSettings: true });
    if (canSync) await syncNow();
    // Settings can be shared only after this run. Later changes are newer than those of the others.
    await refreshConnectedMail({ refreshSharedSettings: managedDataKey === true });
  };
}
