import { isDeepStrictEqual } from 'node:util';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { withoutAccountGrant } from '../accounts/mail-account.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { readLineage, withNext } from './lineage.ts';
import { normalizeSyncSettings } from './settings/settings-in-copy.ts';
import type { SyncSettings } from './settings/synced-settings.ts';
import { decryptSyncPayload, encryptSyncPayload, type SyncPayloadEnvelope } from './sync-payload-envelope.ts';

/** The accounts and settings as the service keeps them, sealed. */
export type ServerCopy = { revision: number; payload: unknown };
export type OpenedCopy = {
  accounts: MailAccount[];
  settings: SyncSettings | undefined;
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
  accounts: readonly MailAccount[],
  settings: SyncSettings | undefined,
  vaultKey: string,
  lineage: readonly string[] = [],
): Promise<SyncPayloadEnvelope> {
  const document = {
    accounts: accounts.map(withoutAccountGrant),
    ...(settings && Object.keys(settings).length > 0 && { settings }),
    ...(lineage.length > 0 && { lineage }),
  };
  return encryptSyncPayload(document, vaultKey);
}

export async function decryptRemoteVault(payload: unknown, vaultKey: string): Promise<OpenedCopy> {
  const { accounts, settings, lineage } = await decryptSyncPayload(payload, vaultKey);
  return {
    accounts,
    settings: settings === undefined ? undefined : normalizeSyncSettings(settings, accounts),
    lineage: readLineage(lineage),
  };
}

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
