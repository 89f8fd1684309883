import { errorMessage } from '../kit/error-message.ts';
import type { Store } from '../kit/store.ts';

type RunState = {
  /** An action runs. There is only one at a time. */
  isBusy: boolean;
  error: string;
  notice: string;
};

/** Runs what the user asks for, one at a time. What came of the last one stays on show until the next begins. */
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
