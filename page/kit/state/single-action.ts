import { useState, useSyncExternalStore } from 'react';
import { errorMessage } from '../process/error-message.ts';
import { createStore, type Store } from './store.ts';

type ActionState = {
  isBusy: boolean;
  error: string;
  /** What the last action has achieved, where a screen says so. */
  notice: string;
};

/**
 * Runs the user's actions one at a time, however often a button is pressed. An error stays visible until the next
 * action.
 */
export function singleAction({ get, set }: Store<ActionState>, describe = errorMessage) {
  return async (action: () => Promise<unknown>): Promise<void> => {
    if (get().isBusy) return;
    set({ isBusy: true, error: '', notice: '' });
    try {
      await action();
    } catch (error) {
      set({ error: describe(error) });
    }
    set({ isBusy: false });
  };
}

/** The same for a dialog without a store of its own. */
export function useSingleAction(describe = errorMessage) {
  const [{ get, subscribe, setFailure, run }] = useState(() => {
    const store = createStore<ActionState>({ isBusy: false, error: '', notice: '' });
    const setFailure = (error: string) => store.set({ error });
    return { ...store, setFailure, run: singleAction(store, describe) };
  });
  const { isBusy, error } = useSyncExternalStore(subscribe, get);
  return { busy: isBusy, failure: error, setFailure, run };
}
