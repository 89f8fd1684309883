import type { MailAccount } from '../../../shared/accounts/account.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { withoutAccountGrant } from '../../accounts/mail-account.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { readLineage, withNext } from '../lineage.ts';
import {
  decryptSyncPayload,
  encryptSyncPayload,
  type SyncPayloadEnvelope,
} from '../sealing/sync-payload-envelope.ts';

export type ServerCopy = { revision: number; payload: unknown };
export type OpenedCopy = {
  accounts: MailAccount[];
  /** The settings as stored, including entries that this version can't read. */
  settings: JsonRecord | undefined;
  /** Accounts that only another version of the program can read. */
  unread: readonly JsonRecord[];
  /** The seals of all copies before this one, the newest last. */
  lineage: string[];
};

export function checkRemote(reply: unknown): ServerCopy {
  const { revision, payload = null } = isRecord(reply) ? reply : {};
  if (!Number.isSafeInteger(revision) || Number(revision) < 0) {
    throw new UserError('Сервер вернул неверную версию хранилища.');
  }
  return { revision: Number(revision), payload };
}

/** Seals a server copy. Access tokens are removed from the accounts. */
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

export const isOneOf = (accounts: readonly JsonRecord[], { email }: MailAccount) =>
  accounts.some((other) => String(other.email).toLowerCase() === email.toLowerCase());

/** Opens server copies and caches the last one, because deriving its key takes 32 MB of memory. */
export function createCopyOpening() {
  let last: { payload: unknown; vaultKey: string; copy: OpenedCopy } | undefined;
  return {
    async open(payload: unknown, vaultKey: string): Promise<OpenedCopy> {
      const isSame = last?.vaultKey === vaultKey && sameJson(last.payload, payload);
      const copy = last && isSame ? last.copy : await decryptRemoteVault(payload, vaultKey);
      last = { payload, vaultKey, copy };
      // Callers may change the copy.
      return structuredClone(copy);
    },
    forget(): void {
      last = undefined;
    },
  };
}

/** Returns the authentication tag, which is unique for each sealed copy. */
export const sealOf = (payload: unknown): string | undefined =>
  isRecord(payload) && typeof payload.tag === 'string' ? payload.tag : undefined;

/** Returns the lineage for a successor of this copy, which ends with the copy's own seal. */
export function lineageOf({ lineage }: OpenedCopy, { payload }: ServerCopy): string[] {
  const seal = sealOf(payload);
  return seal === undefined ? lineage : withNext(lineage, seal);
}

/** Pauses the first download of all mail if the profile's first accounts came from the service. */
export function pauseFirstArchive(profile: ProfileDocument, countBefore: number): void {
  if (countBefore === 0 && profile.accounts.length > 0) profile.mailArchivePaused ??= true;
}
