import type { MailboxAppearance } from '../accounts/mailbox-appearance.ts';
import { operation } from '../bridge/operation.ts';

/** What taking over a copy of the accounts and settings would do, for the user to review. */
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
  /** Labels of the settings that would change. */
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
  /** False when the service has no page for it. */
  openSyncWebRegistration: operation<void, boolean>(),
  requestSyncPasswordRecovery: operation<{ email: string }, void>(),
  /** `revoked` is false when the service did not confirm that the session has ended. */
  syncLogout: operation<void, { revoked: boolean }>(),
  /** Null when the service keeps no list of devices. */
  listSyncDevices: operation<void, { devices: SyncDevice[] } | null>(),
  revokeSyncDevice: operation<{ id: string }, void>(),

  syncPush: operation<void, { revision: number }>(),
  syncPull: operation<void, TransferPreview>(),
  syncReplaceLegacyCopy: operation<void, void>(),
  syncConfigureAuto: operation<{ enabled: boolean }, void>(),
  syncRunAuto: operation<void, void>(),
  /** The main process waits with automatic sync until the page is there. */
  startAutomaticSync: operation<void, void>(),
  /** False, and null for the import, when the user chose no file. */
  exportVault: operation<Passphrase, boolean>(),
  importVault: operation<Passphrase, TransferPreview | null>(),
  applyTransfer: operation<TransferChoice, TransferResult>(),
  discardTransfer: operation<string, void>(),

  /** `base` is what the page last saw: a value changed elsewhere meanwhile is not overwritten. */
  setMailboxAppearance: operation<
    { accountId: string; appearance: MailboxAppearance; base: MailboxAppearance },
    void
  >(),
  setSenderDisplayName: operation<{ accountId: string; displayName: string; base: string }, string>(),
  /** Takes the version to keep: this program's or the browser's. */
  resolveWorkspaceConflict: operation<'windows' | 'browser', void>(),
};
