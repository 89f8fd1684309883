/*
 * While a saved search of one folder is shown, refreshes the state snapshot every minute and on
 * return to the window, but not while hidden or during saved search work.
 */
import { every, LEAST_GAP_MS, MINUTE, oneAtATime, onReturn, type Task } from '../workspace/task.ts';
import { followsSavedFolder } from './actions/refresh-mail.ts';

export const savedFolder: Task = {
  // The search id is part of the reason, so another saved search gives a different one.
  reason: (workspace) => (followsSavedFolder(workspace) ? [workspace.get().activeSearchId] : undefined),
  run({ get, refreshStateSnapshot }, signal) {
    // Failures are swallowed, as the next round tries again.
    const refresh = oneAtATime(() => refreshStateSnapshot().catch(() => {}), LEAST_GAP_MS);
    const refreshWhenSeen = () => !document.hidden && !get().savedSearchWork && refresh();
    every(MINUTE, refreshWhenSeen, signal);
    onReturn(refreshWhenSeen, signal);
  },
};
