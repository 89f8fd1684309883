import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { trackNewestRequest } from '../kit/state/newest-request.ts';
import type { Task } from '../workspace/task.ts';

const CONNECTIVITY_POLL_MS = 30_000;

/** Finds out why stored copies are shown: no network, or no answer from the server. */
export const connectivity: Task = {
  reason: ({ get }) => (get().feed.offlineAccounts.length > 0 ? [] : undefined),
  run({ get, set }, signal) {
    const requests = trackNewestRequest();
    let timer: ReturnType<typeof setTimeout> | undefined;
    async function check() {
      const isNewest = requests.begin();
      clearTimeout(timer);
      if (!navigator.onLine) return set({ connectivityProblem: 'network' });
      if (get().connectivityProblem === 'network') set({ connectivityProblem: undefined });
      if (get().snapshot.withoutSyncService) return;
      const reachable = await requireDesktopBridge()
        .checkSyncConnectivity()
        .catch(() => false);
      if (signal.aborted || !isNewest()) return;
      set({ connectivityProblem: reachable ? undefined : 'server' });
      timer = setTimeout(check, CONNECTIVITY_POLL_MS);
    }
    window.addEventListener('online', check, { signal });
    window.addEventListener('offline', check, { signal });
    signal.addEventListener('abort', () => {
      clearTimeout(timer);
      set({ connectivityProblem: undefined });
    });
    void check();
  },
};
