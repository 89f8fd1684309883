import type { MessageSummary } from '../../shared/mail/message.ts';
import { requireDesktopBridge } from '../kit/bridge.ts';
import { errorMessage } from '../kit/error-message.ts';
import { messageKey } from '../model/message-keys.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { EMPTY_SEARCH } from '../workspace/workspace-state.ts';

/** Answers what the main process tells by itself. */
export function listenToMainProcess(workspace: Workspace, signal: AbortSignal): void {
  const { get, set, view, reporting, raiseReload } = workspace;
  const bridge = requireDesktopBridge();
  const subscriptions = [
    bridge.onAccountsChanged(() => void reporting(workspace.refreshStateSnapshot().then(raiseReload))),
    bridge.onOpenNotification((message) => void reporting(openNotifiedMessage(workspace, message))),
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
}

async function openNotifiedMessage(workspace: Workspace, message: MessageSummary): Promise<void> {
  const known = () => workspace.get().snapshot.accounts.some(({ id }) => id === message.accountId);
  if (!known()) await workspace.refreshStateSnapshot();
  if (!known()) return;
  workspace.set({ demo: false });
  workspace.openAccount(message.accountId);
  workspace.set({ localSearch: EMPTY_SEARCH });
  await workspace.openMessage(message);
}

/** A clicked reminder waits until nothing stands in its way, so that no half-written letter is lost. */
function openPendingReminder(workspace: Workspace): void {
  const { get, set, view } = workspace;
  const { pendingReminder, starting, dialogs, demo } = get();
  if (!pendingReminder || starting || dialogs.some(({ key }) => key !== 'mailReminders')) return;
  if (demo) {
    workspace.setDemo(false);
    return;
  }
  set({ pendingReminder: undefined });
  const active = () => view().reminderOwners.includes(pendingReminder.syncOwner);
  if (!active()) return;
  const reminderList = dialogs[0]?.id;
  workspace
    .openReminderMessage(pendingReminder)
    .then(() => reminderList !== undefined && workspace.closeDialog(reminderList))
    .catch((failure) => active() && workspace.showError(errorMessage(failure)));
}
