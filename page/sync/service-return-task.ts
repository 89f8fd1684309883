import { requireDesktopBridge } from '../kit/process/bridge.ts';
import type { Task } from '../workspace/task.ts';

/** Contacts the service as soon as the network is back. Its answer ends the waiting time after a failed sync. */
export const serviceReturn: Task = {
  reason: ({ get }) => (get().snapshot.sync.auto?.error === undefined ? undefined : []),
  run(_, signal) {
    const ask = () => requireDesktopBridge().checkSyncConnectivity();
    window.addEventListener('online', () => void ask().catch(() => {}), { signal });
  },
};
