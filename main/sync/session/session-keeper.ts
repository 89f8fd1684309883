import { isSecretText } from '../../../shared/text.ts';
import { UserError } from '../../../shared/user-error.ts';
import { changeIf } from '../../profile/change-if.ts';
import type { ProfileStore } from '../../profile/profile-document.ts';
import { syncFailure } from '../service/sync-failures.ts';
import { keepDataKey } from './data-key.ts';
import type { SyncSession } from './sync-session.ts';

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  origin: string;
  isProduction: boolean;
  onEnded(): void;
};

export function createSessionKeeper({ load, mutate, origin, isProduction, onEnded }: Dependencies) {
  const current = async (): Promise<SyncSession> => (await load()).sync ?? {};

  /** Ends the local session. Accounts, settings and drafts stay. */
  async function clearSession(snapshot: SyncSession): Promise<void> {
    const hasEnded = await changeIf(mutate, (profile) => {
      const session = profile.sync;
      if (!session || !sameSession(session, snapshot)) return false;
      if (session.userId) profile.syncProfileOwner = session.userId;
      keepDataKey(profile);
      profile.sync = {
        ...(session.email !== undefined && { email: session.email }),
        ...(!isProduction && { serverUrl: origin }),
      };
      return true;
    });
    if (hasEnded) onEnded();
  }

  /** Returns the session for an operation of the user, or fails with the reason. */
  async function usableSession({ allowLegacy = false, requireDataKey = false } = {}): Promise<SyncSession> {
    const session = await current();
    if (!session.token) throw new UserError('Сначала войдите в аккаунт синхронизации.');
    if (isExpired(session)) {
      await clearSession(session);
      throw syncFailure('SYNC_SESSION_INVALID');
    }
    if (session.legacyCopy && !allowLegacy) {
      throw new UserError('Обновите серверную копию на компьютере с настроенными почтовыми аккаунтами.');
    }
    if (requireDataKey && session.dataKeyUnavailable) throw syncFailure('SYNC_DATA_KEY_UNAVAILABLE');
    if (requireDataKey && session.dataKeyLocked) {
      throw new UserError('Восстановите доступ к зашифрованным данным Velmora Sync.');
    }
    return session;
  }

  return { current, clearSession, usableSession };
}

export type SessionKeeper = ReturnType<typeof createSessionKeeper>;

/** Returns whether both are the same sign-in. */
export function sameSession(one: SyncSession | undefined, other: SyncSession | undefined): boolean {
  return Boolean(one?.token) && one?.token === other?.token && one?.serverUrl === other?.serverUrl;
}

export function sameDataKey(one: SyncSession | undefined, other: SyncSession | undefined): boolean {
  return sameSession(one, other) && one?.vaultKey === other?.vaultKey;
}

export type UsableSession = SyncSession & { token: string };

export function isUsableSession(session: SyncSession | undefined, origin: string): session is UsableSession {
  return (
    session?.serverUrl === origin &&
    session.credentialVersion === 2 &&
    isSecretText(session.token) &&
    !isExpired(session)
  );
}

export function isExpired({ expiresAt }: SyncSession): boolean {
  return Number.isFinite(expiresAt) && Number(expiresAt) <= Date.now();
}

/** Fails if the session has changed. Called before a result is used and again inside the change that stores it. */
export function checkSession(now: SyncSession | undefined, snapshot: SyncSession): void {
  if (!now || !sameSession(now, snapshot) || isExpired(now)) {
    throw new UserError('Аккаунт синхронизации изменился. Повторите операцию.');
  }
}
