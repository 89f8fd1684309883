import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { sanitizeUnreadCounts } from '../model/unread-counts.ts';
import { every, LEAST_GAP_MS, MINUTE, oneAtATime, onReturn, type Task } from '../workspace/task.ts';

/** The feed reports the counts of the inboxes that it lists. The other accounts are asked here. */
export const unreadCounts: Task = {
  reason({ get, view }) {
    const { snapshot, appearance } = get();
    const { feedEnabled, accountsInView } = view();
    if (appearance.railUnreadIndicator === 'off') return undefined;
    const covered = new Set(feedEnabled ? accountsInView.map(({ id }) => id) : []);
    const others = snapshot.accounts.map(({ id }) => id).filter((id) => !covered.has(id));
    return others.length > 0 ? others : undefined;
  },
  run(workspace, signal) {
    const accountIds = (this.reason(workspace) ?? []) as string[];
    const ask = oneAtATime(async () => {
      const counts = await requireDesktopBridge()
        .getInboxUnreadCounts(accountIds)
        .catch(() => ({}));
      if (signal.aborted) return;
      workspace.set({ inboxUnread: { ...workspace.get().inboxUnread, ...sanitizeUnreadCounts(counts) } });
    }, LEAST_GAP_MS);
    const askWhenSeen = () => !document.hidden && ask();
    askWhenSeen();
    every(MINUTE, askWhenSeen, signal);
    onReturn(askWhenSeen, signal);
    window.addEventListener('online', askWhenSeen, { signal });
  },
};
