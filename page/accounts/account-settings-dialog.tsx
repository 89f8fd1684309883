import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { DialogProps } from '../workspace/dialog-requests.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { BrowserAccountDialog } from './browser-account-dialog.tsx';
import { PasswordAccountDialog } from './password-account-dialog.tsx';
import './account-forms.css';

export type AccountDialogProps = {
  account: PublicMailAccount;
  onSaved: () => Promise<void>;
  onClose: () => void;
};

/** The settings of one mailbox; which ones there are depends on how it signs in. */
export default function AccountSettingsDialog(props: DialogProps<'accountSettings'>) {
  const { workspace, request, onClose } = props;
  const account = useWorkspace().state.snapshot.accounts.find(({ id }) => id === request.accountId);
  if (!account) return null;

  async function onSaved() {
    await workspace.refreshStateSnapshot();
    workspace.raiseReload();
    workspace.showToast('Настройки почтового аккаунта сохранены');
    onClose();
  }

  const Dialog = account.oauth || account.authType ? BrowserAccountDialog : PasswordAccountDialog;
  return <Dialog account={account} onSaved={onSaved} onClose={onClose} />;
}
