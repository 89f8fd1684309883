import { after, type Task } from '../workspace/task.ts';
import type { WorkspaceState } from '../workspace/workspace-state.ts';

export const toastEnd: Task = {
  reason: ({ get }) => (get().toast ? [get().toast, get().undo] : undefined),
  run({ get, set }, signal) {
    after(toastDuration(get()), () => set({ toast: '' }), signal);
  },
};

/** Time to take the action back, or to read a longer text. */
function toastDuration({ toast, undo }: WorkspaceState): number {
  if (undo?.text === toast) return 30_000;
  return toast.length > 80 ? 14_000 : 5_000;
}
