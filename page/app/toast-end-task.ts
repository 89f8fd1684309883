import { after, type Task } from '../workspace/task.ts';
import type { WorkspaceState } from '../workspace/workspace-state.ts';

export const toastEnd: Task = {
  reason: ({ get }) => (get().toast ? [get().toast, get().undo] : undefined),
  run({ get, set }, signal) {
    after(toastDuration(get()), () => set({ toast: '' }), signal);
  },
};

/** An undo needs more time than a text, and a long text more than a short one. */
function toastDuration({ toast, undo }: WorkspaceState): number {
  if (undo?.text === toast) return 30_000;
  return toast.length > 80 ? 14_000 : 5_000;
}
