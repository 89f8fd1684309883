import { isDeepStrictEqual } from 'node:util';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { withoutAccountGrant } from '../accounts/mail-account.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { readLineage, withNext } from './lineage.ts';
import { decryptSyncPayload, encryptSyncPayload, type SyncPayloadEnvelope } from './sync-payload-envelope.ts';

/** The accounts and settings as the service keeps them, sealed. */
export type ServerCopy = { revision: number; payload: unknown };
export type OpenedCopy = {
  accounts: MailAccount[];
  /** As they are stored: whoever compares them reads what it can. */
  settings: JsonRecord | undefined;
  /** Accounts that only another version of the program can read. */
  unread: readonly JsonRecord[];
  /** The seals of the copies that this one was made from, the newest last. */
  lineage: string[];
};

export function checkRemote(reply: unknown): ServerCopy {
  const { revision, payload = null } = isRecord(reply) ? reply : {};
  if (!Number.isSafeInteger(revision) || Number(revision) < 0) {
    throw new UserError('Сервер вернул неверную версию хранилища.');
  }
  return { revision: Number(revision), payload };
}

/** No token travels, whatever the accounts hold here. */
export function encryptedRemoteVault(
  { accounts, settings, lineage = [], unread = [] }: Pick<OpenedCopy, 'accounts'> & Partial<OpenedCopy>,
  vaultKey: string,
): Promise<SyncPayloadEnvelope> {
  const document = {
    accounts: accounts.filter((account) => !isOneOf(unread, account)).map(withoutAccountGrant),
    unread: [...unread],
    ...(settings && Object.keys(settings).length > 0 && { settings }),
    ...(lineage.length > 0 && { lineage }),
  };
  return encryptSyncPayload(document, vaultKey);
}

export async function decryptRemoteVault(payload: unknown, vaultKey: string): Promise<OpenedCopy> {
  const { accounts, unread = [], settings, lineage } = await decryptSyncPayload(payload, vaultKey);
  return { accounts, unread, settings: settings as JsonRecord | undefined, lineage: readLineage(lineage) };
}

/** Whether the mailbox of an account is one of these. */
export const isOneOf = (accounts: readonly JsonRecord[], { email }: MailAccount) =>
  accounts.some((other) => String(other.email).toLowerCase() === email.toLowerCase());

/**
 * Opens the copy of each run and remembers the last one. Most runs meet the same again, and to derive its key takes 32 MB
 * of memory.
 */
export function createCopyOpening() {
  let last: { payload: unknown; vaultKey: string; copy: OpenedCopy } | undefined;
  return {
    async open(payload: unknown, vaultKey: string): Promise<OpenedCopy> {
      const isSame = last?.vaultKey === vaultKey && isDeepStrictEqual(last.payload, payload);
      const copy = last && isSame ? last.copy : await decryptRemoteVault(payload, vaultKey);
      last = { payload, vaultKey, copy };
      // Whoever gets it may change it.
      return structuredClone(copy);
    },
    forget(): void {
      last = undefined;
    },
  };
}

/** No two sealed copies have the same. */
export const sealOf = (payload: unknown): string | undefined =>
  isRecord(payload) && typeof payload.tag === 'string' ? payload.tag : undefined;

/** The lineage of what is made from this copy: its own seal is the last of it. */
export function lineageOf({ lineage }: OpenedCopy, { payload }: ServerCopy): string[] {
  const seal = sealOf(payload);
  return seal === undefined ? lineage : withNext(lineage, seal);
}

/** On a computer whose first accounts came from the service, the download of all their mail waits for the user. */
export function pauseFirstArchive(profile: ProfileDocument, countBefore: number): void {
  if (countBefore === 0 && profile.accounts.length > 0) profile.mailArchivePaused ??= true;
}
