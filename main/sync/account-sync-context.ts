import type { CarryMailbox } from '../accounts/released-mailbox.ts';
import type { MailAccess } from '../mail/access/mail-access.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { FileDialogs, OpenAddress } from '../shell/desktop-shell.ts';
import type { ChooseSignIn } from './server-copy/sign-in-choice.ts';
import type { PendingPreview } from './server-copy/transfer-preview.ts';
import type { SyncTransport } from './service/sync-transport.ts';
import type { SessionKeeper } from './session/session-keeper.ts';

export type AccountSyncSurroundings = Pick<ProfileStore, 'load' | 'mutate'> & {
  dialogs: FileDialogs;
  openExternal: OpenAddress;
  testConnection: MailAccess['testConnection'];
  carryMailbox: CarryMailbox;
  refreshConnectedMail(options?: { refreshSharedSettings?: boolean }): Promise<void>;
  settingsChanged(sections: string[]): void;
};

export type AccountSyncContext = AccountSyncSurroundings &
  SessionKeeper &
  SyncTransport & {
    origin: string;
    isProduction: boolean;
    /** While a transfer preview is open, automatic sync pauses. */
    preview: PendingPreview;
    chooseSignIn: ChooseSignIn;
    /** Called after a session was stored or has ended. */
    sessionChanged(): void;
  };
