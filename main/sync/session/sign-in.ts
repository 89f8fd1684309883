import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { isRecord } from '../../../shared/records.ts';
import { isIdentifier } from '../../../shared/text.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import type { AccountSyncContext } from '../account-sync-context.ts';
import type { SyncPayloadEnvelope } from '../sealing/sync-payload-envelope.ts';
import {
  checkRemote,
  decryptRemoteVault,
  encryptedRemoteVault,
  type ServerCopy,
} from '../server-copy/server-copy.ts';
import { syncFailure } from '../service/sync-failures.ts';
import { captureSettings } from '../settings/stored-settings.ts';
import type { DataKeys, UnsettledSession } from './data-key.ts';
import { deviceName } from './device-name.ts';
import type { SaveSession } from './save-session.ts';
import { checkSession } from './session-keeper.ts';
import { deriveSyncCredentials, type SyncCredentials } from './sync-password.ts';
import { hasDerivedCredential } from './sync-profiles.ts';
import type { SyncSession } from './sync-session.ts';

type Dependencies = {
  context: AccountSyncContext;
  dataKeys: DataKeys;
  saveAuthenticatedSession: SaveSession;
};
type OpenedAccount = { session: SyncSession; remote: ServerCopy };

export function createSignIn({ context, dataKeys, saveAuthenticatedSession }: Dependencies) {
  const { load, request, usableSession, current, origin, isProduction, counters } = context;

  function authenticatedSession(reply: unknown, vaultKey: string): UnsettledSession {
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
      vaultKey,
      credentialVersion: 2,
      ...(typeof id === 'string' && { userId: id }),
      ...(isIdentifier(deviceId) && { deviceId }),
      ...(isIdentifier(dataGeneration) && { dataGeneration }),
      ...(managedDataKeys === true && { managedDataKeys }),
    };
  }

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
    isCurrent: () => boolean,
  ): Promise<{ reply: unknown; isLegacy: boolean }> {
    const { email, password } = credentials;
    try {
      return { reply: await authenticate(mode, email, password, 2), isLegacy: false };
    } catch (error) {
      if (!isCurrent()) throw error;
      if (mode === 'register' && isRecord(error) && error.afterTransportFailure) {
        return { reply: await authenticate('login', email, password, 2), isLegacy: false };
      }
      const isAsked = isProduction && mode === 'login' && errorCode(error) === 'SYNC_LEGACY_CREDENTIALS';
      // After a derived credential was used once, a service that asks for the password itself is not trusted.
      if (isAsked && !hasDerivedCredential(await load(), email)) {
        return { reply: await authenticate('login', email, typedPassword, 1), isLegacy: true };
      }
      throw error;
    }
  }

  async function upgradeCredentials(
    legacy: SyncSession,
    credential: string | undefined,
    baseRevision: number,
    payload: SyncPayloadEnvelope | null,
  ): Promise<OpenedAccount> {
    const reply = await request(legacy, '/v1/auth/upgrade', {
      method: 'POST',
      body: { password: credential, baseRevision, payload, deviceName, managedDataKeySupport: true },
    });
    const opened = authenticatedSession(reply, legacy.vaultKey ?? '');
    const session = await dataKeys.resolveSessionKey(opened, dataKeyOf(reply));
    return { session, remote: checkRemote({ revision: isRecord(reply) && reply.revision, payload }) };
  }

  /** Returns the old copy sealed with the new key, null if there is none, and undefined if it can't be opened. */
  async function upgradedCopy(session: UnsettledSession, remote: ServerCopy) {
    if (remote.payload === null) return null;
    const { email, legacyPassphrase } = await current();
    if (email !== session.email || !legacyPassphrase) return undefined;
    try {
      const copy = await decryptRemoteVault(remote.payload, legacyPassphrase);
      return await encryptedRemoteVault(copy, session.vaultKey ?? '');
    } catch (error) {
      if (errorCode(error) === 'DECRYPT_FAILED') return undefined;
      throw error;
    }
  }

  async function openLegacy(
    session: UnsettledSession,
    remote: ServerCopy,
    credential: string,
    requireCurrent: () => void,
  ): Promise<OpenedAccount> {
    const payload = await upgradedCopy(session, remote);
    requireCurrent();
    if (payload !== undefined) return upgradeCredentials(session, credential, remote.revision, payload);
    const legacy: SyncSession = {
      ...session,
      credentialVersion: 1,
      legacyCopy: true,
      upgradeCredential: credential,
    };
    return { session: legacy, remote };
  }

  return {
    async syncAuth({ mode, email, password }) {
      counters.autoGeneration += 1;
      counters.authGeneration += 1;
      const generation = counters.authGeneration;
      const isCurrent = () => counters.authGeneration === generation;
      const requireCurrent = () => {
        if (!isCurrent()) throw syncFailure('AUTO_SYNC_INTERRUPTED');
      };
      if (mode !== 'login' && mode !== 'register') throw new UserError('Выберите вход или регистрацию.');
      const { syncProfileOrigin } = await load();
      if (syncProfileOrigin && syncProfileOrigin !== origin) {
        throw new UserError('Этот локальный профиль относится к другому серверу Velmora Sync.');
      }
      const credentials = await deriveSyncCredentials(email, password, isProduction ? undefined : origin);
      requireCurrent();
      const { reply, isLegacy } = await signIn(mode, credentials, password, isCurrent);
      const opened = authenticatedSession(reply, credentials.vaultKey);
      const session = isLegacy ? opened : await dataKeys.resolveSessionKey(opened, dataKeyOf(reply));
      const isClosed = session.dataKeyLocked || session.dataKeyUnavailable;
      const remote = isClosed
        ? { revision: 0, payload: null }
        : checkRemote(await request({ ...session, ...(isLegacy && { credentialVersion: 1 }) }, '/v1/vault'));
      const account = isLegacy
        ? await openLegacy(opened, remote, credentials.password, requireCurrent)
        : { session, remote };
      await saveAuthenticatedSession(account.session, account.remote, generation);
    },

    async syncReplaceLegacyCopy() {
      const legacy = await usableSession({ allowLegacy: true });
      if (!legacy.legacyCopy) throw new UserError('Серверная копия уже обновлена.');
      if (legacy.managedDataKeys) {
        throw new UserError('Для переноса прежней копии откройте профиль, в котором сохранился её ключ.');
      }
      counters.authGeneration += 1;
      counters.autoGeneration += 1;
      const generation = counters.authGeneration;
      const profile = await load();
      if (profile.accounts.length === 0) {
        throw new UserError('Откройте Velmora Mail на компьютере с настроенными почтовыми аккаунтами.');
      }
      const copy = { accounts: profile.accounts, settings: captureSettings(profile) };
      const payload = await encryptedRemoteVault(copy, legacy.vaultKey ?? '');
      checkSession(await current(), legacy);
      if (counters.authGeneration !== generation) throw syncFailure('AUTO_SYNC_INTERRUPTED');
      const { upgradeCredential, revision = 0 } = legacy;
      const { session, remote } = await upgradeCredentials(legacy, upgradeCredential, revision, payload);
      await saveAuthenticatedSession(session, remote, generation, legacy.token);
    },
  } satisfies Partial<OperationTable>;
}

const dataKeyOf = (reply: unknown) => (isRecord(reply) ? reply.dataKey : undefined);
