import { isRecord } from '../../../shared/records.ts';
import { SYNC_ORIGIN } from '../service/sync-origin.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    sync?: SyncSession;
  }
}

/** The session, or its remains after a sign-out. The page never receives it. */
export type SyncSession = {
  /** Sessions of another origin are never used. */
  serverUrl?: string;
  email?: string;
  token?: string;
  /** Unix time in milliseconds. */
  expiresAt?: number;
  /** The data key; absent while it is locked or unavailable. */
  vaultKey?: string;
  /** 2: signed in with a derived credential. 1: an old account, signed in with the password itself. */
  credentialVersion?: 1 | 2;
  userId?: string;
  deviceId?: string;
  dataGeneration?: string;
  managedDataKeys?: true;
  managedDataKey?: true;
  dataKeyLocked?: true;
  dataKeyUnavailable?: true;
  /** The server copy still has the old format. */
  legacyCopy?: true;
  upgradeCredential?: string;
  /** Opens an old server copy once, at the next sign-in. */
  legacyPassphrase?: string;
  revision?: number;
  remoteNeedsPull?: boolean;
  lastSynced?: string;
  auto?: AutoSyncState;
};

/** The state of automatic sync; absent while it is off. */
export type AutoSyncState = {
  status: 'ready' | 'conflict' | 'error';
  /** With status `conflict`: the account addresses and section labels that both sides changed. */
  conflicts?: string[];
  settingsConflicts?: string[];
  /** With status `error`: the number of failed runs in a row, at most 6. */
  failures?: number;
  /** Unix time in milliseconds. */
  retryAt?: number;
  error?: string;
  /** Written by old versions of the program. */
  passphrase?: string;
};

/** Returns the parts of a stored session that are still valid after a restart. */
export function restoreSyncState(stored: unknown, origin: string): SyncSession {
  const isProduction = origin === SYNC_ORIGIN;
  if (!isRecord(stored) || typeof stored.email !== 'string') return {};
  const session = stored as SyncSession;
  const { serverUrl, email = '', token, vaultKey, dataKeyLocked, dataKeyUnavailable, auto } = session;
  if (serverUrl !== origin) return isProduction ? { email } : {};
  const hasKeyState = vaultKey || dataKeyLocked || dataKeyUnavailable;
  if (token && hasKeyState && (isProduction || session.credentialVersion === 2)) return session;
  const legacyPassphrase = isProduction && (session.legacyPassphrase ?? auto?.passphrase);
  return { serverUrl, email, ...(legacyPassphrase && { legacyPassphrase }) };
}
