import { requireDesktopBridge } from '../kit/bridge.ts';
import type { Task } from '../workspace/task.ts';

/** When the network is back the service is asked at once. Its answer ends the pause after a failed synchronisation. */
export const serviceReturn: Task = {
  reason: ({ get }) => (get().snapshot.sync.auto?.error === undefined ? undefined : []),
  run(_, signal) {
    const ask = () => requireDesktopBridge().checkSyncConnectivity();
    window.addEventListener('online', () => void ask().catch(() => {}), { signal });
  },
};
