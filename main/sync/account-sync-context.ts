import type { CarryMailbox } from '../accounts/released-mailbox.ts';
import type { MailProvider } from '../mail/mail-provider.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { FileDialogs, OpenAddress } from '../shell/desktop-shell.ts';
import type { ChooseSignIn } from './mailbox-choice.ts';
import type { SessionKeeper } from './session-keeper.ts';
import type { SyncSession } from './sync-session.ts';
import type { SyncTransport } from './sync-transport.ts';
import type { PendingPreview } from './transfer-preview.ts';

/** What the program gives to the sync account. */
export type AccountSyncSurroundings = Pick<ProfileStore, 'load' | 'mutate'> & {
  dialogs: FileDialogs;
  openExternal: OpenAddress;
  /** Signs in to a mailbox and changes nothing. */
  testConnection: MailProvider['testConnection'];
  carryMailbox: CarryMailbox;
  /** False when the service didn't tell which mailboxes are connected for all devices. */
  refreshConnectedMail(options?: { refreshWorkspace?: boolean }): Promise<boolean>;
  /** The page has something new to show. The sections are those of the settings that came from the service. */
  settingsChanged(sections: string[]): void;
};

/** What the operations of the sync account share. Built once, by `createAccountSync`. */
export type AccountSyncContext = AccountSyncSurroundings &
  SessionKeeper &
  SyncTransport & {
    origin: string;
    isProduction: boolean;
    /** While the user looks through a copy nothing changes by itself. */
    preview: PendingPreview;
    /** Lets the mail server decide between two ways to sign in. */
    chooseSignIn: ChooseSignIn;
    /**
     * Raised by whatever makes running work out of date: `authGeneration` by every sign-in and sign-out, `autoGeneration` also by what
     * changes the accounts and settings that automatic sync compares. Who began under an older value commits nothing.
     */
    counters: { authGeneration: number; autoGeneration: number };
    /** After a session was saved or has ended. */
    sessionChanged(now: SyncSession): void;
  };
