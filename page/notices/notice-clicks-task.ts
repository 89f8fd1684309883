import type { MessageSummary } from '../../shared/mail/message.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { always, type Task } from '../workspace/task.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { EMPTY_SEARCH } from '../workspace/workspace-state.ts';

export const noticeClicks: Task = {
  reason: always,
  run(workspace, signal) {
    const unsubscribe = requireDesktopBridge().onOpenNotification(
      (message) => void workspace.reporting(openNotifiedMessage(workspace, message)),
    );
    signal.addEventListener('abort', unsubscribe);
  },
};

async function openNotifiedMessage(workspace: Workspace, message: MessageSummary): Promise<void> {
  const known = () => workspace.get().snapshot.accounts.some(({ id }) => id === message.accountId);
  if (!known()) await workspace.refreshStateSnapshot();
  if (!known()) return;
  workspace.set({ demoOpen: false });
  workspace.openAccount(message.accountId);
  workspace.set({ localSearch: EMPTY_SEARCH });
  await workspace.messages.openMessage(message);
}
