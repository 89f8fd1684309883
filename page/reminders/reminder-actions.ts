import type { ReminderNotice } from '../../shared/bridge/desktop-bridge.ts';
import { offers, requireDesktopBridge } from '../kit/bridge.ts';
import type { MessageOperations } from '../messages/message-operations.ts';
import type { Navigation } from '../workspace/navigation.ts';
import type { SnapshotKeeper } from '../workspace/snapshot-keeper.ts';
import type { WorkspaceCore } from '../workspace/workspace-core.ts';
import { EMPTY_SEARCH } from '../workspace/workspace-state.ts';

export function createReminderActions(
  core: WorkspaceCore,
  { openAccount, openFolder }: Navigation,
  { refreshStateSnapshot }: SnapshotKeeper,
  { openMessage }: MessageOperations,
) {
  /** Shows the message that a reminder points at. Fails with the text to show. */
  async function openReminderMessage({ syncOwner, id }: ReminderNotice): Promise<void> {
    if (!offers('openMailReminder')) throw new Error('Напоминания недоступны.');
    const active = () => core.view().reminderOwners.includes(syncOwner);
    const known = (accountId: string) =>
      core.get().snapshot.accounts.some((account) => account.id === accountId);
    const place = await requireDesktopBridge().openMailReminder({ syncOwner, id });
    if (!active()) return;
    if (!known(place.accountId)) {
      await refreshStateSnapshot();
      if (!active()) return;
      if (!known(place.accountId)) throw new Error('Почтовый ящик недоступен.');
    }
    openAccount(place.accountId);
    openFolder(place.folder, true);
    core.set({ localSearch: EMPTY_SEARCH, activeSearchId: undefined });
    const shown = await openMessage(place, () => {});
    if (!shown && active()) {
      throw new Error('Письмо недоступно. Возможно, оно было перемещено или удалено.');
    }
  }

  return { openReminderMessage };
}
