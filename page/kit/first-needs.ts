import type { StateSnapshot } from '../../shared/bridge/state-snapshot.ts';

/*
 * What the first list needs, asked for while the program is still being read: the built page runs this file by itself,
 * before all others.
 */

let hasChanged = false;
const stopListening = window.velmora?.onAccountsChanged(() => {
  hasChanged = true;
});
let firstState: Promise<StateSnapshot> | undefined = window.velmora?.getState();
// Whoever takes it learns why it failed.
firstState?.catch(() => {});

// A list that finds its typeface missing is first laid out in another one.
void document.fonts.load('1em "Inter Variable"', 'Aя');

/** The answer to the first question for the state, given once, and only if nothing has changed since it was asked. */
export function takeFirstState(): Promise<StateSnapshot> | undefined {
  const state = hasChanged ? undefined : firstState;
  firstState = undefined;
  stopListening?.();
  return state;
}
