import { every, type Task } from '../workspace/task.ts';

const DRAFTS_POLL_MS = 20_000;

export const sharedDrafts: Task = {
  // Only this polling notices when a service without shared drafts begins to keep them.
  reason: ({ get, view }) =>
    view().draftsView && get().snapshot.accounts.some((account) => account.cloudConnection) ? [] : undefined,
  run({ refreshStateSnapshot, reporting }, signal) {
    const refresh = () => {
      if (!document.hidden) void reporting(refreshStateSnapshot());
    };
    refresh();
    every(DRAFTS_POLL_MS, refresh, signal);
    window.addEventListener('focus', refresh, { signal });
    window.addEventListener('online', refresh, { signal });
  },
};
