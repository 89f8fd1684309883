import type { ReminderNotice } from '../../shared/reminders/mail-reminder.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import type { MessageOperations } from '../messages/actions/message-operations.ts';
import type { WorkspaceBase } from '../workspace/workspace-base.ts';
import { EMPTY_SEARCH } from '../workspace/workspace-state.ts';

declare module '../workspace/workspace.ts' {
  interface Workspace {
    reminders: ReturnType<typeof createReminderActions>;
  }
}

export function createReminderActions(workspace: WorkspaceBase, { openMessage }: MessageOperations) {
  const { openAccount, openFolder, refreshStateSnapshot } = workspace;

  /** Opens the message of a reminder. Rejects with the text to show. */
  async function openReminderMessage({ syncOwner, id }: ReminderNotice): Promise<void> {
    const active = () => workspace.view().reminderOwners.includes(syncOwner);
    const known = (accountId: string) =>
      workspace.get().snapshot.accounts.some((account) => account.id === accountId);
    const place = await requireDesktopBridge().openMailReminder({ syncOwner, id });
    if (!active()) return;
    if (!known(place.accountId)) {
      await refreshStateSnapshot();
      if (!active()) return;
      if (!known(place.accountId)) throw new Error('Почтовый ящик недоступен.');
    }
    openAccount(place.accountId);
    openFolder(place.folder, true);
    workspace.set({ localSearch: EMPTY_SEARCH, activeSearchId: undefined });
    const shown = await openMessage(place, () => {});
    if (!shown && active()) {
      throw new Error('Письмо недоступно. Возможно, оно было перемещено или удалено.');
    }
  }

  return { openReminderMessage };
}
