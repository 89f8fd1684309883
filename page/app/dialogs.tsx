import { type ComponentType, lazy, Suspense } from 'react';
import { MoveMessagesDialog } from '../messages/move-messages-dialog.tsx';
import type { DialogKey, DialogProps } from '../workspace/dialog-requests.ts';
import { useWorkspace } from '../workspace/workspace.ts';

/** Every dialog of the program. A feature joins with its one line; what isn't here isn't offered. */
const DIALOGS: { [Key in DialogKey]?: ComponentType<DialogProps<Key>> } = {
  attachmentPreview: lazy(() => import('../attachments/attachment-preview-dialog.tsx')),
  searchOptions: lazy(() => import('../search/search-options-dialog.tsx')),
  account: lazy(() => import('../accounts/add-account-dialog.tsx')),
  accountSettings: lazy(() => import('../accounts/account-settings-dialog.tsx')),
  addressBook: lazy(() => import('../contacts/address-book-dialog.tsx')),
  calendar: lazy(() => import('../calendar/calendar-dialog.tsx')),
  compose: lazy(() => import('../compose/compose-dialog.tsx')),
  draftTransfer: lazy(() => import('../compose/transfer/draft-transfer-dialog.tsx')),
  folder: lazy(() => import('../folders/folder-edit-dialog.tsx')),
  folderAppearance: lazy(() => import('../folders/folder-appearance-dialog.tsx')),
  group: lazy(() => import('../accounts/account-group-dialog.tsx')),
  externalImages: lazy(() => import('../settings/external-image-settings-dialog.tsx')),
  mailBackup: lazy(() => import('../archive/mail-backup-dialog.tsx')),
  mailReminder: lazy(() => import('../reminders/remind-later-dialog.tsx')),
  mailReminders: lazy(() => import('../reminders/reminders-dialog.tsx')),
  notificationSettings: lazy(() => import('../notices/notification-settings-dialog.tsx')),
  offline: lazy(() => import('../archive/offline-mail-dialog.tsx')),
  move: MoveMessagesDialog,
  rules: lazy(() => import('../rules/mail-rules-editor.tsx')),
  senderName: lazy(() => import('../sync/sender-name-dialog.tsx')),
  scheduled: lazy(() => import('../compose/schedule/scheduled-mail-dialog.tsx')),
  settings: lazy(() => import('../settings/settings-dialog.tsx')),
  shareMailboxes: lazy(() => import('../accounts/share-mailboxes-dialog.tsx')),
  workspaceConflict: lazy(() => import('../sync/workspace-conflict-dialog.tsx')),
};

export function hasModal(key: DialogKey): boolean {
  return DIALOGS[key] !== undefined;
}

export function OpenDialogs() {
  const { workspace, state } = useWorkspace();
  return state.dialogs.map(({ id, key, request }) => {
    // The key and the request of an open dialog belong together; the type of a table lookup can't say so.
    const Dialog = DIALOGS[key] as ComponentType<DialogProps<DialogKey>> | undefined;
    return (
      Dialog && (
        <Suspense key={id} fallback={null}>
          <Dialog workspace={workspace} request={request} onClose={() => workspace.closeModal(id)} />
        </Suspense>
      )
    );
  });
}
