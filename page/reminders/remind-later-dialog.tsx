import { requireDesktopBridge } from '../kit/process/bridge.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { ReminderEditor } from './reminder-editor.tsx';

/**
 * Sets a reminder for the open letter. The dialog closes when the service that would store it is gone, as after a sign-out.
 */
export default function RemindLaterDialog({ workspace, request, onClose }: DialogProps<'mailReminder'>) {
  const { syncOwner, subject } = request;
  const isKept = () => workspace.view().reminderOwners.includes(syncOwner);
  if (!useWorkspace().view.reminderOwners.includes(syncOwner)) return null;
  return (
    <ReminderEditor
      subject={subject}
      onClose={onClose}
      onSave={async (dueAt) => {
        if (!isKept()) return;
        await requireDesktopBridge().createMailReminder({ ...request, dueAt });
        if (!isKept()) return;
        onClose();
        workspace.showToast('Напоминание установлено');
      }}
    />
  );
}
