import type { PublicMailAccount } from '../../shared/accounts/account.ts';

export type AccountDialogProps = {
  account: PublicMailAccount;
  onSaved: (message?: string) => Promise<void>;
  onClose: () => void;
};
/** For a mailbox that signs in on this computer. */
export type LocalAccountDialogProps = AccountDialogProps & {
  /** Opens the settings for all devices, if the mailbox can be connected there. */
  onCloudSignIn: (() => void) | undefined;
};
