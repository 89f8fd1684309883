/*
 * Connects the desktop bridge's reminder events to the workspace state. A click on a notice stores
 * the reminder as `pendingReminder`, and a workspace subscription opens it at a state change when
 * nothing stands in the way. A due event marks the open letter unread if it is the one concerned,
 * then asks for a reload. The subscriptions last until the signal aborts.
 */
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { messageKey } from '../model/message-keys.ts';
import { always, type Task } from '../workspace/task.ts';
import type { Workspace } from '../workspace/workspace.ts';

/** Refreshes the screen when reminders come due, and opens the one whose notice was clicked. */
export const reminderNotices: Task = {
  reason: always,
  run(workspace, signal) {
    const { get, set, view, raiseReload } = workspace;
    const bridge = requireDesktopBridge();
    const subscriptions = [
      bridge.onOpenMailReminderNotification((pendingReminder) => set({ pendingReminder })),
      bridge.onMailReminderDue(({ syncOwner, message }) => {
        if (!view().reminderOwners.includes(syncOwner)) return;
        const { openMessage } = get();
        if (message && openMessage && messageKey(message) === messageKey(openMessage)) {
          set({ openMessage: { ...openMessage, read: false } });
        }
        raiseReload();
      }),
      workspace.subscribe(() => openPendingReminder(workspace)),
    ];
    signal.addEventListener('abort', () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    });
  },
};

/** The clicked reminder waits while a dialog is open, so that no half-written letter is closed. */
function openPendingReminder(workspace: Workspace): void {
  const { get, set, view } = workspace;
  const { pendingReminder, starting, dialogs, demoOpen } = get();
  if (!pendingReminder || starting || dialogs.some(({ key }) => key !== 'mailReminders')) return;
  if (demoOpen) {
    workspace.setDemo(false);
    return;
  }
  // Cleared before the letter is opened: a later state change runs this function again, and a
  // reminder still pending would be opened twice.
  set({ pendingReminder: undefined });
  // Asked again if opening fails, because the owner may have left the view by then and its error
  // would no longer matter.
  const active = () => view().reminderOwners.includes(pendingReminder.syncOwner);
  if (!active()) return;
  // The check above lets only `mailReminders` dialogs through, so the first one, if present, is
  // the reminder list. It closes only once the letter has opened.
  const reminderList = dialogs[0]?.id;
  workspace.reminders
    .openReminderMessage(pendingReminder)
    .then(() => reminderList !== undefined && workspace.closeModal(reminderList))
    .catch((failure) => active() && workspace.showError(errorMessage(failure)));
}
