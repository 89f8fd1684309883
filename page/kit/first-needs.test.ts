/*
 * Checks that `takeFirstState` gives its answer once, and none after an account change. The bridge
 * must be on `window` before the import, because the module asks for the state while it loads.
 */
import { expect, test } from 'vitest';
import { scriptedBridge } from '../testing/scripted-bridge.ts';
import { initialStateSnapshot } from '../workspace/workspace-state.ts';

test.each([
  { happened: 'nothing', given: initialStateSnapshot },
  { happened: 'a change', given: undefined },
])('the state that a start asks for early is given once, after $happened', async ({ happened, given }) => {
  // Replaced by the listener that the module registers, which lets the test report a change.
  let tellChange = () => {};
  window.velmora = scriptedBridge([], {
    getState: async () => initialStateSnapshot,
    onAccountsChanged(listener) {
      tellChange = listener;
      return () => {};
    },
  });
  // Read anew for each test, as by each start.
  const file = new URL(`./first-needs.ts?${happened}`, import.meta.url).href;
  const { takeFirstState } = await import(/* @vite-ignore */ file);
  if (happened === 'a change') tellChange();
  expect(await takeFirstState()).toEqual(given);
  expect(takeFirstState()).toBeUndefined();
});
