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
    syncRecoveryKey?: unknown;
  }
}

/** A new session before its data key is known. */
export type UnsettledSession = SyncSession & { email: string };
type Dependencies = Pick<ProfileStore, 'load'> & { request: SyncRequest };

/** Finds the key that the data on the service are sealed with, and hands it to services that keep keys. */
export function createDataKeys({ load, request }: Dependencies) {
  async function requestManagedDataKey(session: SyncSession, candidate?: string): Promise<string> {
    if (!session.userId) throw syncFailure('SYNC_DATA_KEY_UNAVAILABLE');
    const reply = await request(session, DATA_KEY_PATH, {
      ...(candidate === undefined
        ? { method: 'POST', body: {} }
        : { method: 'PUT', body: { vaultKey: candidate } }),
      allowMissing: true,
    });
    if (!isRecord(reply) || !validDataKey(reply.vaultKey)) throw syncFailure('SYNC_DATA_KEY_UNAVAILABLE');
    return reply.vaultKey;
  }

  /** If the candidate doesn't open the data, the service may have the right key. */
  async function handOver(session: SyncSession, candidate: string): Promise<string> {
    try {
      return await requestManagedDataKey(session, candidate);
    } catch (error) {
      if (errorCode(error) !== 'SYNC_DATA_KEY_MISMATCH') throw error;
      return requestManagedDataKey(session).catch((again: unknown) => {
        throw errorCode(again) === 'SYNC_SESSION_INVALID' ? again : error;
      });
    }
  }

  /** Returns the session with the key that the service keeps, or marked with the reason why there is none. */
  async function manageDataKey(
    session: SyncSession,
    dataKey: unknown,
    candidate: string | undefined,
  ): Promise<SyncSession> {
    const isIssued = isRecord(dataKey) && dataKey.status === 'managed';
    if (!isIssued && (!session.managedDataKeys || candidate === undefined)) return session;
    const { vaultKey: _key, dataKeyLocked, dataKeyUnavailable, ...open } = session;
    try {
      const vaultKey = await (isIssued || candidate === undefined
        ? requestManagedDataKey(session)
        : handOver(session, candidate));
      return { ...open, vaultKey, managedDataKey: true, managedDataKeys: true };
    } catch (error) {
      const code = errorCode(error);
      if (code === 'SYNC_SESSION_INVALID') throw error;
      if (isIssued) return { ...open, ...(dataKeyLocked && { dataKeyLocked }), dataKeyUnavailable: true };
      if (code === 'SYNC_DATA_KEY_MISMATCH') return { ...open, dataKeyLocked: true };
      return session;
    }
  }

  return {
    manageDataKey,

    /** Finds the data key of a session that was just opened with the key derived from the password. */
    async resolveSessionKey(fresh: UnsettledSession, dataKey: unknown): Promise<SyncSession> {
      const { vaultKey: loginKey = '', ...session } = fresh;
      const isManaging = session.managedDataKeys === true;
      const kept = async () => (isManaging ? preservedDataKey(await load(), session) : undefined);
      const locked: SyncSession = { ...session, dataKeyLocked: true };
      if (dataKey === undefined) return manageDataKey({ ...session, vaultKey: loginKey }, dataKey, loginKey);
      const { status, envelope } = isRecord(dataKey) ? dataKey : {};
      if (status === 'managed') return manageDataKey(session, dataKey, undefined);
      if (status === 'locked') return manageDataKey(locked, dataKey, await kept());
      if (status !== 'wrapped' || typeof envelope !== 'string') {
        throw new UserError('Сервер вернул неверные данные для восстановления ключа.');
      }
      let vaultKey: string;
      try {
        vaultKey = await unwrapRecoveryVaultKey(session.email, loginKey, envelope);
      } catch (error) {
        if (!isManaging) throw error;
        return manageDataKey(locked, dataKey, await kept());
      }
      return manageDataKey({ ...session, vaultKey }, dataKey, vaultKey);
    },
  };
}

export type DataKeys = ReturnType<typeof createDataKeys>;

export function preservedDataKey(
  profile: ProfileDocument,
  { userId, serverUrl }: SyncSession,
): string | undefined {
  if (!userId) return undefined;
  const { sync } = profile;
  const isCurrent = sync?.serverUrl === serverUrl && sync?.userId === userId && sync.credentialVersion === 2;
  if (isCurrent && validDataKey(sync.vaultKey)) return sync.vaultKey;
  const parked = profile.savedSyncProfiles ?? {};
  const key = `user:${userId}`;
  const records = [
    profile.syncRecoveryKey,
    Object.hasOwn(parked, key) ? parked[key]?.syncRecoveryKey : undefined,
  ];
  const record = records.filter(isRecord).find(({ ownerId }) => ownerId === userId);
  return record?.serverUrl === serverUrl && validDataKey(record?.vaultKey) ? record.vaultKey : undefined;
}
