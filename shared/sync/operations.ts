import type { MailboxAppearance } from '../accounts/mailbox-appearance.ts';
import { operation } from '../bridge/operation.ts';

/** The effects of importing a copy of accounts and settings, for the user to review. */
export type TransferPreview = {
  id: string;
  accounts: {
    email: string;
    displayName: string;
    localDisplayName?: string;
    status: 'new' | 'changed' | 'unchanged';
    /** Set for accounts that need a browser sign-in on this computer. */
    microsoft?: true;
    authType?: 'gmail-oauth' | 'yandex-oauth';
  }[];
  /** The names of the settings that would change, for the user. */
  settings?: string[];
};
export type TransferChoice = { id: string; replaceEmails: string[]; applySettings?: boolean };
type TransferResult = { added: number; replaced: number; kept: number };

/** A session of the sync account. `expiresAt` is a Unix time in milliseconds. */
export type SyncDevice = { id: string; name: string; current: boolean; expiresAt: number };

type Passphrase = { passphrase: string };

export const syncOperations = {
  checkSyncConnectivity: operation<void, boolean>(),
  syncAuth: operation<{ mode: 'login' | 'register'; email: string; password: string }, void>(),
  /** Returns false if the service has no such page. */
  openSyncWebRegistration: operation<void, boolean>(),
  requestSyncPasswordRecovery: operation<{ email: string }, void>(),
  /** `revoked` is false if the service did not confirm the end of the session. */
  syncLogout: operation<void, { revoked: boolean }>(),
  /** Null if the service has no list of devices. */
  listSyncDevices: operation<void, { devices: SyncDevice[] } | null>(),
  revokeSyncDevice: operation<{ id: string }, void>(),

  syncPush: operation<void, { revision: number }>(),
  syncPull: operation<void, TransferPreview>(),
  syncReplaceLegacyCopy: operation<void, void>(),
  syncConfigureAuto: operation<{ enabled: boolean }, void>(),
  syncRunAuto: operation<void, void>(),
  /** Called when the page is ready; automatic sync waits for it. */
  startAutomaticSync: operation<void, void>(),
  /** Returns false, or null for the import, if the user chose no file. */
  exportVault: operation<Passphrase, boolean>(),
  importVault: operation<Passphrase, TransferPreview | null>(),
  applyTransfer: operation<TransferChoice, TransferResult>(),
  discardTransfer: operation<string, void>(),

  /** `base` is the value that the page last saw. If the stored one has changed since, it is not overwritten. */
  setMailboxAppearance: operation<
    { accountId: string; appearance: MailboxAppearance; base: MailboxAppearance },
    void
  >(),
  setSenderDisplayName: operation<{ accountId: string; displayName: string; base: string }, string>(),
  /** The input is the version to keep: this program's or the browser's. */
  resolveWorkspaceConflict: operation<'windows' | 'browser', void>(),
};
