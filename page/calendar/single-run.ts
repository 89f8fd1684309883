import { errorMessage } from '../kit/process/error-message.ts';
import type { Store } from '../kit/state/store.ts';

type RunState = {
  /** Only one action runs at a time. */
  isBusy: boolean;
  error: string;
  notice: string;
};

/** Runs the user's actions one at a time. An error stays visible until the next one. */
export function singleRun({ get, set }: Store<RunState>) {
  return async (action: () => Promise<unknown>): Promise<void> => {
    if (get().isBusy) return;
    set({ isBusy: true, error: '', notice: '' });
    try {
      await action();
    } catch (error) {
      set({ error: errorMessage(error) });
    }
    set({ isBusy: false });
  };
}
