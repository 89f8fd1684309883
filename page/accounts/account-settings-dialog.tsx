import { useState } from 'react';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { accountWays } from './account-ways.ts';
import { CloudMailboxDialog } from './cloud-mailbox-dialog.tsx';
import { OAuthAccountDialog } from './oauth-account-dialog.tsx';
import { PasswordAccountDialog } from './password-account-dialog.tsx';
import './account-forms.css';

/** Chooses the settings dialog that fits how the mailbox signs in. */
export default function AccountSettingsDialog(props: DialogProps<'accountSettings'>) {
  const { workspace, request, onClose } = props;
  const { accounts, mailConnections, sync } = useWorkspace().state.snapshot;
  const account = accounts.find(({ id }) => id === request.accountId);
  const [chosen, setChosen] = useState({ browser: false, appPassword: false, allDevices: false });
  if (!account) return null;

  async function onSaved(message = 'Настройки почтового аккаунта сохранены') {
    await workspace.refreshStateSnapshot();
    workspace.raiseReload();
    workspace.showToast(message);
    onClose();
  }

  function openSyncSettings() {
    onClose();
    workspace.openSettings('sync');
  }

  const ways = accountWays(account, mailConnections, chosen);
  const { screen, cloudProvider } = ways;
  if (screen === 'cloud' && cloudProvider) {
    return (
      <CloudMailboxDialog
        account={account}
        provider={cloudProvider}
        isOffered={ways.isOffered}
        approvedImap={ways.approvedImap}
        capabilities={mailConnections}
        onSyncSettings={sync.connected ? undefined : openSyncSettings}
        onSaved={onSaved}
        onClose={account.cloudConnection ? onClose : () => setChosen({ ...chosen, allDevices: false })}
      />
    );
  }
  const local = {
    account,
    onSaved,
    onClose,
    onCloudSignIn: ways.canMoveToAllDevices ? () => setChosen({ ...chosen, allDevices: true }) : undefined,
  };
  if (screen !== 'password') {
    return (
      <OAuthAccountDialog
        {...local}
        choosesPassword={chosen.appPassword}
        setChoosesPassword={(appPassword) => setChosen({ ...chosen, appPassword })}
      />
    );
  }
  return <PasswordAccountDialog {...local} browserSignIn={() => setChosen({ ...chosen, browser: true })} />;
}
