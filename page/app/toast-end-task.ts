import { after, type Task } from '../workspace/task.ts';

export const toastEnd: Task = {
  reason: ({ get }) => (get().toast ? [get().toast, get().undo] : undefined),
  run({ get, set }, signal) {
    const { toast, undo } = get();
    after(
      undo?.text === toast ? 30_000 : toast.length > 80 ? 14_000 : 5_000,
      () => set({ toast: '' }),
      signal,
    );
  },
};
