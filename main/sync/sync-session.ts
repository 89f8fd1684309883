import { isRecord } from '../../shared/records.ts';
import type { AutoSyncState } from './account-auto-sync.ts';
import { SYNC_ORIGIN, validateSyncOrigin } from './sync-origin.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    sync?: SyncSession;
  }
}

/** The signed-in session, or what is left of it after the user signed out. The page never sees it. */
export type SyncSession = {
  /** A session of another origin than the configured one is never used. */
  serverUrl?: string;
  email?: string;
  token?: string;
  /** Unix time in milliseconds. */
  expiresAt?: number;
  /** The data key; absent while it is locked, unavailable or not yet issued. */
  vaultKey?: string;
  /** 2: signed in with a derived credential. 1: an old account, signed in with the typed password. */
  credentialVersion?: 1 | 2;
  userId?: string;
  deviceId?: string;
  dataGeneration?: string;
  managedDataKeys?: true;
  managedDataKey?: true;
  dataKeyLocked?: true;
  dataKeyUnavailable?: true;
  /** The server copy still has its old form. */
  legacyCopy?: true;
  upgradeCredential?: string;
  /** Opens an old server copy once, at the next sign-in. */
  legacyPassphrase?: string;
  revision?: number;
  remoteNeedsPull?: boolean;
  lastSynced?: string;
  auto?: AutoSyncState;
};

/** Signed in without telling the password, to data of the present form. */
export const isOfPresentForm = ({ credentialVersion, legacyCopy }: SyncSession) =>
  credentialVersion === 2 && !legacyCopy;

/** What of a stored session may be used again after a restart. */
export function restoreSyncState(stored: unknown, configuredOrigin: string = SYNC_ORIGIN): SyncSession {
  const origin = validateSyncOrigin(configuredOrigin);
  const isProduction = origin === SYNC_ORIGIN;
  if (!isRecord(stored) || typeof stored.email !== 'string') return {};
  const session = stored as SyncSession;
  const { email = '' } = session;
  if (session.serverUrl !== origin) return isProduction ? { email } : {};

  if (
    isOfPresentForm(session) &&
    isText(session.token) &&
    (session.dataKeyLocked || session.dataKeyUnavailable)
  ) {
    const { vaultKey, auto, ...locked } = session;
    return locked;
  }
  if (isText(session.token) && isText(session.vaultKey) && (isProduction || isOfPresentForm(session)))
    return session;
  if (!isProduction) return { serverUrl: origin, email };
  const legacyPassphrase = session.legacyPassphrase ?? session.auto?.passphrase;
  return isText(legacyPassphrase) ? { serverUrl: origin, email, legacyPassphrase } : { email };
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
