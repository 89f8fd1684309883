import type { MailAccount } from '../../shared/accounts/account.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { normalizeSyncSettings } from './settings/sync-settings.ts';
import type { SyncSettings } from './settings/synced-settings.ts';
import { decryptSyncPayload, encryptSyncPayload, type SyncPayloadEnvelope } from './sync-payload-envelope.ts';

/** The accounts and settings as the service keeps them, sealed. */
export type ServerCopy = { revision: number; payload: unknown };
export type OpenedCopy = { accounts: MailAccount[]; settings: SyncSettings | undefined };

export function checkRemote(reply: unknown): ServerCopy {
  const { revision, payload = null } = isRecord(reply) ? reply : {};
  if (!Number.isSafeInteger(revision) || Number(revision) < 0) {
    throw new UserError('Сервер вернул неверную версию хранилища.');
  }
  return { revision: Number(revision), payload };
}

export function encryptedRemoteVault(
  accounts: MailAccount[],
  settings: SyncSettings | undefined,
  vaultKey: string,
): Promise<SyncPayloadEnvelope> {
  const hasSettings = settings && Object.keys(settings).length > 0;
  return encryptSyncPayload({ accounts, ...(hasSettings && { settings }) }, vaultKey);
}

export async function decryptRemoteVault(payload: unknown, vaultKey: string): Promise<OpenedCopy> {
  const { accounts, settings } = await decryptSyncPayload(payload, vaultKey);
  return {
    accounts,
    settings: settings === undefined ? undefined : normalizeSyncSettings(settings, accounts),
  };
}

/** No two sealed copies have the same. */
export const sealOf = (payload: unknown) => (isRecord(payload) ? payload.tag : undefined);

/** On a computer whose first accounts came from the service, the download of all their mail waits for the user. */
export function pauseFirstArchive(profile: ProfileDocument, countBefore: number): void {
  if (countBefore === 0 && profile.accounts.length > 0) profile.mailArchivePaused ??= true;
}
