import { offers } from '../kit/bridge.ts';
import type { DialogProps } from '../workspace/dialogs.tsx';
import { useWorkspace } from '../workspace/workspace.ts';
import { AddAccountDialog } from './add-account-dialog.tsx';

/** The add-account dialog as the workspace opens it. */
export default function AccountDialog({ workspace, onClose }: DialogProps<'account'>) {
  const { mailConnections, browserSignIns, sync } = useWorkspace().state.snapshot;
  const connectsOnAllDevices = offers('connectCloudMailbox', 'connectManagedImapMailbox');
  return (
    <AddAccountDialog
      capabilities={connectsOnAllDevices ? mailConnections : { providers: [] }}
      browserSignIns={browserSignIns}
      onSyncSettings={
        offers('syncAuth') && !sync.connected ? () => workspace.openSettings('sync') : undefined
      }
      onAdded={async () => {
        await workspace.refreshStateSnapshot();
        workspace.raiseReload();
        workspace.showToast('Почтовый аккаунт подключён');
        onClose();
      }}
      onClose={onClose}
    />
  );
}
