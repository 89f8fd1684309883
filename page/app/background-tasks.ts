import { unreadCounts } from '../accounts/unread-counts-task.ts';
import { pendingCreatesOwner } from '../calendar/google/pending-creates-task.ts';
import { sharedDrafts } from '../compose/shared-drafts-task.ts';
import { folderList } from '../folders/folder-list-task.ts';
import { connectivity } from '../messages/connectivity-task.ts';
import { savedFolder } from '../messages/saved-folder-task.ts';
import { noticeClicks } from '../notices/notice-clicks-task.ts';
import { reminderNotices } from '../reminders/reminder-notices-task.ts';
import { searchCommit } from '../search/search-commit-task.ts';
import { serviceReturn } from '../sync/service-return-task.ts';
import type { Task } from '../workspace/task.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { accountChanges } from './account-changes-task.ts';
import { toastEnd } from './toast-end-task.ts';

/** Background work while the window is open. A feature joins with its one line. */
export const PROGRAM_TASKS: Task[] = [
  accountChanges,
  pendingCreatesOwner,
  noticeClicks,
  reminderNotices,
  folderList,
  unreadCounts,
  connectivity,
  serviceReturn,
  sharedDrafts,
  savedFolder,
];

/** These tasks need no main process, so the demo and a plain browser run them too. */
export const SCREEN_TASKS: Task[] = [searchCommit, toastEnd];

/** Runs each task while it has a reason, and starts it again when the reason changes. */
export function runTasks(tasks: readonly Task[], workspace: Workspace, ended: AbortSignal): void {
  const running = tasks.map((task) => ({
    task,
    reason: undefined as readonly unknown[] | undefined,
    stop: () => {},
  }));
  const follow = () => {
    for (const entry of running) {
      const reason = entry.task.reason(workspace);
      if (sameValues(reason, entry.reason)) continue;
      const { stop } = entry;
      entry.reason = reason;
      entry.stop = () => {};
      stop();
      // Stopping a task may change the state, which calls this function again before it gets here.
      if (!reason || entry.reason !== reason) continue;
      const run = new AbortController();
      entry.stop = () => run.abort();
      entry.task.run(workspace, run.signal);
    }
  };
  const unsubscribe = workspace.subscribe(follow);
  ended.addEventListener('abort', () => {
    unsubscribe();
    for (const { stop } of running) stop();
  });
  follow();
}

function sameValues(a: readonly unknown[] | undefined, b: readonly unknown[] | undefined): boolean {
  if (!a || !b) return a === b;
  return a.length === b.length && a.every((value, index) => Object.is(value, b[index]));
}
