import { isRecord } from '../../../shared/records.ts';
import { unwrapRecoveryVaultKey, validDataKey } from '../../../shared/sync/recovery-keys.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { syncFailure } from '../service/sync-failures.ts';
import { DATA_KEY_PATH, type SyncRequest } from '../service/sync-transport.ts';
import type { SyncSession } from './sync-session.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The data key that the last user left on this computer. */
    syncRecoveryKey?: { ownerId: string; serverUrl: string | undefined; vaultKey: string };
  }
}

type Dependencies = Pick<ProfileStore, 'load'> & { request: SyncRequest };

/** Finds the key that the data on the service are sealed with, and hands it to services that keep keys. */
export function createDataKeys({ load, request }: Dependencies) {
  /** Returns the key that the service keeps. The service takes over `own` if that opens the data. */
  async function requestManagedDataKey(session: SyncSession, own?: string): Promise<string> {
    if (!session.userId) throw syncFailure('SYNC_DATA_KEY_UNAVAILABLE');
    const question = own
      ? ({ method: 'PUT', body: { vaultKey: own } } as const)
      : ({ method: 'POST', body: {} } as const);
    const reply = await request(session, DATA_KEY_PATH, { ...question, allowMissing: true });
    if (!isRecord(reply) || !validDataKey(reply.vaultKey)) throw syncFailure('SYNC_DATA_KEY_UNAVAILABLE');
    return reply.vaultKey;
  }

  async function handOver(session: SyncSession, own: string): Promise<string> {
    try {
      return await requestManagedDataKey(session, own);
    } catch (error) {
      if (errorCode(error) !== 'SYNC_DATA_KEY_MISMATCH') throw error;
      return requestManagedDataKey(session).catch(() => {
        throw error;
      });
    }
  }

  /**
   * Returns the session with the key that the service keeps, or marked with the reason why there is none. `dataKey` is
   * what the service says about the key. A session that comes with a key keeps it if the service doesn't answer.
   */
  async function manageDataKey(session: SyncSession, dataKey: unknown): Promise<SyncSession> {
    const { vaultKey, dataKeyLocked: _locked, dataKeyUnavailable: _unavailable, ...open } = session;
    const isIssued = isRecord(dataKey) && dataKey.status === 'managed';
    const own = vaultKey ?? keptDataKey(await load(), session);
    const locked: SyncSession = { ...open, dataKeyLocked: true };
    const unmanaged = vaultKey ? session : locked;
    if (!isIssued && !(own && session.managedDataKeys)) return unmanaged;
    try {
      const managed = await (isIssued || !own ? requestManagedDataKey(session) : handOver(session, own));
      return { ...open, vaultKey: managed, managedDataKey: true, managedDataKeys: true };
    } catch (error) {
      const code = errorCode(error);
      if (code === 'SYNC_SESSION_INVALID') throw error;
      if (isIssued) return { ...open, dataKeyUnavailable: true };
      return code === 'SYNC_DATA_KEY_MISMATCH' ? locked : unmanaged;
    }
  }

  return {
    manageDataKey,

    /** Finds the data key of a new session. `loginKey` is the key derived from the password. */
    async openDataKey(session: SyncSession, dataKey: unknown, loginKey: string): Promise<SyncSession> {
      if (dataKey === undefined) return manageDataKey({ ...session, vaultKey: loginKey }, dataKey);
      const { status, envelope } = isRecord(dataKey) ? dataKey : {};
      if (status === 'managed' || status === 'locked') return manageDataKey(session, dataKey);
      if (status !== 'wrapped' || typeof envelope !== 'string') {
        throw new UserError('Сервер вернул неверные данные для восстановления ключа.');
      }
      const opening = unwrapRecoveryVaultKey(session.email ?? '', loginKey, envelope);
      const vaultKey = await (session.managedDataKeys ? opening.catch(() => undefined) : opening);
      return manageDataKey({ ...session, ...(vaultKey && { vaultKey }) }, dataKey);
    },
  };
}

export type DataKeys = ReturnType<typeof createDataKeys>;

/** Keeps a data key that only this computer has for the user's next sign-in. */
export function keepDataKey(profile: ProfileDocument): void {
  const { credentialVersion, managedDataKey, userId, serverUrl, vaultKey } = profile.sync ?? {};
  if (credentialVersion !== 2 || managedDataKey || !userId || !vaultKey) return;
  profile.syncRecoveryKey = { ownerId: userId, serverUrl, vaultKey };
}

function keptDataKey(
  { syncRecoveryKey, savedSyncProfiles = {} }: ProfileDocument,
  { userId, serverUrl }: SyncSession,
): string | undefined {
  // While another user's profile is open, the key is parked with the profile of its owner.
  const records = [syncRecoveryKey, savedSyncProfiles[`user:${userId}`]?.syncRecoveryKey];
  return records.find((record) => record?.ownerId === userId && record?.serverUrl === serverUrl)?.vaultKey;
}
