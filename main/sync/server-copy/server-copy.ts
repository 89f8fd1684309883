import type { MailAccount } from '../../../shared/accounts/account.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { withoutAccountGrant } from '../../accounts/mail-account.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { readLineage, withNext } from '../lineage.ts';
import {
  decryptSyncPayload,
  encryptSyncPayload,
  type SyncPayloadEnvelope,
} from '../sealing/sync-payload-envelope.ts';
import type { SyncRequest } from '../service/sync-transport.ts';
import type { SyncSession } from '../session/sync-session.ts';

export type ServerCopy = { revision: number; payload: unknown };
export type OpenedCopy = {
  accounts: MailAccount[];
  /** The settings as stored, including entries that this version can't read. */
  settings: JsonRecord | undefined;
  /** Accounts that only another version of the program can read. */
  unread: readonly JsonRecord[];
  /** The seals of all copies up to this one, which is the last. */
  lineage: string[];
};

export function checkRemote(reply: unknown): ServerCopy {
  const { revision, payload = null } = isRecord(reply) ? reply : {};
  if (!Number.isSafeInteger(revision) || Number(revision) < 0) {
    throw new UserError('Сервер вернул неверную версию хранилища.');
  }
  return { revision: Number(revision), payload };
}

/** Returns a session that has a new data key with the state of the server copy. */
export async function withCopyState(session: SyncSession, request: SyncRequest): Promise<SyncSession> {
  if (!session.vaultKey) return session;
  const { revision, payload } = checkRemote(await request(session, '/v1/vault'));
  return { ...session, revision, remoteNeedsPull: payload !== null };
}

/** Seals a server copy. Access tokens are removed from the accounts. */
export function encryptedRemoteVault(
  { accounts, settings, lineage = [], unread = [] }: Pick<OpenedCopy, 'accounts'> & Partial<OpenedCopy>,
  vaultKey: string,
): Promise<SyncPayloadEnvelope> {
  const document = {
    accounts: accounts.map(withoutAccountGrant),
    unread: [...unread],
    ...(settings && Object.keys(settings).length > 0 && { settings }),
    ...(lineage.length > 0 && { lineage }),
  };
  return encryptSyncPayload(document, vaultKey);
}

/** Opens a server copy. One that doesn't exist yet is empty. */
export async function decryptRemoteVault(payload: unknown, vaultKey: string): Promise<OpenedCopy> {
  if (payload === null) return { accounts: [], unread: [], settings: undefined, lineage: [] };
  const { accounts, unread = [], settings, lineage } = await decryptSyncPayload(payload, vaultKey);
  // The authentication tag is unique for each sealed copy.
  const { tag } = payload as SyncPayloadEnvelope;
  return {
    accounts,
    unread,
    settings: settings as JsonRecord | undefined,
    lineage: withNext(readLineage(lineage), tag),
  };
}

export const isOneOf = (accounts: readonly JsonRecord[], { email }: MailAccount) =>
  accounts.some((other) => String(other.email).toLowerCase() === email.toLowerCase());

/** Pauses the first download of all mail if the profile's first accounts came from the service. */
export function pauseFirstArchive(profile: ProfileDocument, countBefore: number): void {
  if (countBefore === 0 && profile.accounts.length > 0) profile.mailArchivePaused ??= true;
}
