import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { isRecord } from '../../../shared/records.ts';
import { isIdentifier } from '../../../shared/text.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import type { AccountSyncContext } from '../account-sync-context.ts';
import type { SyncPayloadEnvelope } from '../sealing/sync-payload-envelope.ts';
import { captureSettings } from '../server-copy/copied-settings.ts';
import {
  checkRemote,
  decryptRemoteVault,
  encryptedRemoteVault,
  withCopyState,
} from '../server-copy/server-copy.ts';
import { syncFailure } from '../service/sync-failures.ts';
import type { DataKeys } from './data-key.ts';
import { deviceName } from './device-name.ts';
import type { SaveSession } from './save-session.ts';
import { checkSession, isExpired, sameSession } from './session-keeper.ts';
import { deriveSyncCredentials, type SyncCredentials } from './sync-password.ts';
import { hasDerivedCredential } from './sync-profiles.ts';
import type { SyncSession } from './sync-session.ts';

export function createSignIn(
  { load, request, usableSession, current, clearSession, origin, isProduction }: AccountSyncContext,
  { openDataKey }: DataKeys,
  saveSession: SaveSession,
) {
  /** The number of the user's last sign-in or sign-out. Earlier sign-ins that still run store nothing. */
  let latest = 0;

  /** Reads the reply to a sign-in. The session has no data key yet. */
  function newSession(reply: unknown): SyncSession {
    const { token, user, expiresAt, deviceId, dataGeneration, managedDataKeys } = isRecord(reply)
      ? reply
      : {};
    const { email, id } = isRecord(user) ? user : {};
    if (typeof token !== 'string' || token === '' || typeof email !== 'string') {
      throw new UserError('Неверный ответ авторизации.');
    }
    return {
      serverUrl: origin,
      email,
      token,
      ...(expiresAt !== undefined && { expiresAt: expiresAt as number }),
      credentialVersion: 2,
      ...(typeof id === 'string' && { userId: id }),
      ...(isIdentifier(deviceId) && { deviceId }),
      ...(isIdentifier(dataGeneration) && { dataGeneration }),
      ...(managedDataKeys === true && { managedDataKeys }),
    };
  }

  const openSession = (reply: unknown, loginKey: string) =>
    openDataKey(newSession(reply), isRecord(reply) ? reply.dataKey : undefined, loginKey);

  const authenticate = (action: 'login' | 'register', email: string, password: string, version: 1 | 2) =>
    request(undefined, `/v1/auth/${action}`, {
      method: 'POST',
      body: {
        email,
        password,
        credentialVersion: version,
        ...(version === 2 && { deviceName, managedDataKeySupport: true }),
        ...(version === 2 && action === 'login' && { keyRecovery: true, dataGenerationSupport: true }),
      },
    });

  async function signIn(
    mode: 'login' | 'register',
    credentials: SyncCredentials,
    typedPassword: string,
    requireLatest: () => void,
  ): Promise<SyncSession> {
    const { email, password, vaultKey } = credentials;
    let reply: unknown;
    try {
      reply = await authenticate(mode, email, password, 2);
    } catch (error) {
      requireLatest();
      if (mode === 'register' && isRecord(error) && error.afterTransportFailure) {
        reply = await authenticate('login', email, password, 2);
      } else {
        const isAsked = isProduction && mode === 'login' && errorCode(error) === 'SYNC_LEGACY_CREDENTIALS';
        // After a derived credential was used once, a service that asks for the password itself is not trusted.
        if (!isAsked || hasDerivedCredential(await load(), email)) throw error;
        const session = newSession(await authenticate('login', email, typedPassword, 1));
        return openLegacy(session, credentials, requireLatest);
      }
    }
    return withCopyState(await openSession(reply, vaultKey), request);
  }

  /** Upgrades an old account, unless it has a server copy that can't be opened here. Then the user decides. */
  async function openLegacy(
    session: SyncSession,
    { password, vaultKey }: SyncCredentials,
    requireLatest: () => void,
  ): Promise<SyncSession> {
    const { revision, payload } = checkRemote(await request(session, '/v1/vault'));
    const legacy: SyncSession = {
      ...session,
      vaultKey,
      credentialVersion: 1,
      legacyCopy: true,
      upgradeCredential: password,
      revision,
    };
    const renewed = payload === null ? null : await renewedCopy(payload, legacy);
    requireLatest();
    return renewed === undefined ? legacy : upgrade(legacy, renewed);
  }

  /** Returns the old server copy sealed with the new key, or undefined if it can't be opened. */
  async function renewedCopy(payload: unknown, { email, vaultKey = '' }: SyncSession) {
    const signedOut = await current();
    if (signedOut.email !== email || !signedOut.legacyPassphrase) return undefined;
    try {
      return await encryptedRemoteVault(
        await decryptRemoteVault(payload, signedOut.legacyPassphrase),
        vaultKey,
      );
    } catch (error) {
      if (errorCode(error) === 'DECRYPT_FAILED') return undefined;
      throw error;
    }
  }

  async function upgrade(
    { upgradeCredential: password, revision: baseRevision = 0, vaultKey = '', ...legacy }: SyncSession,
    payload: SyncPayloadEnvelope | null,
  ): Promise<SyncSession> {
    const reply = await request(legacy, '/v1/auth/upgrade', {
      method: 'POST',
      body: { password, baseRevision, payload, deviceName, managedDataKeySupport: true },
    });
    const session = await openSession(reply, vaultKey);
    return { ...session, revision: checkRemote(reply).revision, remoteNeedsPull: payload !== null };
  }

  return {
    async syncAuth({ mode, email, password }) {
      latest += 1;
      const own = latest;
      const isLatest = () => latest === own;
      const requireLatest = () => {
        if (!isLatest()) throw syncFailure('AUTO_SYNC_INTERRUPTED');
      };
      if (mode !== 'login' && mode !== 'register') throw new UserError('Выберите вход или регистрацию.');
      const { syncProfileOrigin } = await load();
      if (syncProfileOrigin && syncProfileOrigin !== origin) {
        throw new UserError('Этот локальный профиль относится к другому серверу Velmora Sync.');
      }
      const credentials = await deriveSyncCredentials(email, password, isProduction ? undefined : origin);
      requireLatest();
      await saveSession(await signIn(mode, credentials, password, requireLatest), isLatest);
    },

    async syncReplaceLegacyCopy() {
      const legacy = await usableSession({ allowLegacy: true });
      if (!legacy.legacyCopy) throw new UserError('Серверная копия уже обновлена.');
      if (legacy.managedDataKeys) {
        throw new UserError('Для переноса прежней копии откройте профиль, в котором сохранился её ключ.');
      }
      const profile = await load();
      if (profile.accounts.length === 0) {
        throw new UserError('Откройте Velmora Mail на компьютере с настроенными почтовыми аккаунтами.');
      }
      const copy = { accounts: profile.accounts, settings: captureSettings(profile) };
      const payload = await encryptedRemoteVault(copy, legacy.vaultKey ?? '');
      checkSession(await current(), legacy);
      await saveSession(await upgrade(legacy, payload), ({ sync }) => sameSession(sync, legacy));
    },

    async syncLogout() {
      latest += 1;
      const session = await current();
      if (!session.token) return { revoked: true };
      // The local session ends even if the service can't be reached.
      await clearSession(session);
      if (isExpired(session)) return { revoked: true };
      try {
        await request(session, '/v1/session', { method: 'DELETE' });
        return { revoked: true };
      } catch (error) {
        return { revoked: errorCode(error) === 'SYNC_SESSION_INVALID' };
      }
    },
  } satisfies Partial<OperationTable>;
}
