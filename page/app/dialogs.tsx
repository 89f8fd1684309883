import type { ComponentType } from 'react';
import { FailureGuard } from '../kit/overlays/failure-guard.tsx';
import { onDemand } from '../kit/overlays/on-demand.tsx';
import { MoveMessagesDialog } from '../messages/actions/move-messages-dialog.tsx';
import type { DialogProps } from '../workspace/dialog-props.ts';
import type { DialogKey } from '../workspace/dialog-requests.ts';
import { useWorkspace } from '../workspace/workspace.ts';

/** Every dialog of the program. A feature joins with its one line; a dialog missing here is not offered. */
const DIALOGS: { [Key in DialogKey]?: ComponentType<DialogProps<Key>> } = {
  attachmentPreview: onDemand(() => import('../attachments/attachment-preview-dialog.tsx')),
  searchOptions: onDemand(() => import('../search/search-options-dialog.tsx')),
  account: onDemand(() => import('../accounts/add-account-dialog.tsx')),
  accountSettings: onDemand(() => import('../accounts/account-settings-dialog.tsx')),
  addressBook: onDemand(() => import('../contacts/address-book-dialog.tsx')),
  calendar: onDemand(() => import('../calendar/calendar-dialog.tsx')),
  compose: onDemand(() => import('../compose/compose-dialog.tsx')),
  draftTransfer: onDemand(() => import('../compose/transfer/draft-transfer-dialog.tsx')),
  folder: onDemand(() => import('../folders/folder-edit-dialog.tsx')),
  folderAppearance: onDemand(() => import('../folders/folder-appearance-dialog.tsx')),
  group: onDemand(() => import('../accounts/account-group-dialog.tsx')),
  externalImages: onDemand(() => import('../settings/external-image-settings-dialog.tsx')),
  mailBackup: onDemand(() => import('../archive/mail-backup-dialog.tsx')),
  mailReminder: onDemand(() => import('../reminders/remind-later-dialog.tsx')),
  mailReminders: onDemand(() => import('../reminders/reminders-dialog.tsx')),
  notificationSettings: onDemand(() => import('../notices/notification-settings-dialog.tsx')),
  offline: onDemand(() => import('../archive/offline-mail-dialog.tsx')),
  move: MoveMessagesDialog,
  rules: onDemand(() => import('../rules/mail-rules-editor.tsx')),
  senderName: onDemand(() => import('../sync/sender-name-dialog.tsx')),
  scheduled: onDemand(() => import('../compose/schedule/scheduled-mail-dialog.tsx')),
  settings: onDemand(() => import('../settings/settings-dialog.tsx')),
  shareMailboxes: onDemand(() => import('../accounts/share-mailboxes-dialog.tsx')),
  workspaceConflict: onDemand(() => import('../sync/settings-conflict-dialog.tsx')),
};

export function hasModal(key: DialogKey): boolean {
  return DIALOGS[key] !== undefined;
}

export function OpenDialogs() {
  const { workspace, state } = useWorkspace();
  return state.dialogs.map(({ id, key, request }) => {
    // TypeScript can't see that the key and the request of an open dialog belong together.
    const Dialog = DIALOGS[key] as ComponentType<DialogProps<DialogKey>> | undefined;
    return (
      Dialog && (
        <FailureGuard
          key={id}
          onFailure={() => {
            workspace.closeModal(id);
            workspace.showError(
              'Не удалось открыть окно. Попробуйте ещё раз. Если не поможет, перезапустите Velmora Mail.',
            );
          }}
        >
          <Dialog workspace={workspace} request={request} onClose={() => workspace.closeModal(id)} />
        </FailureGuard>
      )
    );
  });
}
