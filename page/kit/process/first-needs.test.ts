/*
 * Each case sets `window.velmora` before importing the module, because the module reads the bridge
 * and sends its requests while it is evaluated. The take functions are then called twice to show
 * that an early answer is handed out once at most.
 */
import { expect, test } from 'vitest';
import type { MailListQuery } from '../../../shared/mail/listing.ts';
import { openSharedDocument, scriptedBridge, testAccount } from '../../testing/scripted-bridge.ts';
import { initialStateSnapshot } from '../../workspace/workspace-state.ts';

/** Imports the module again, as each start does. */
function readFirstNeeds(start: string): Promise<typeof import('./first-needs.ts')> {
  // A different query string gives a fresh copy of the module, so `hasChanged` and `first` don't
  // carry over from an earlier case.
  return import(/* @vite-ignore */ `/page/kit/process/first-needs.ts?${start}`);
}

test.each([
  { happened: 'nothing', given: initialStateSnapshot },
  { happened: 'a change', given: undefined },
])(
  'the state requested early at the start is used once, unless it is outdated (event: $happened)',
  async ({ happened, given }) => {
    let tellChange = () => {};
    window.velmora = scriptedBridge([], {
      getState: async () => initialStateSnapshot,
      onAccountsChanged(listener) {
        tellChange = listener;
        return () => {};
      },
    });
    const { takeFirstState } = await readFirstNeeds(happened);
    // The listener was registered during the import. Calling it makes the answer outdated, so
    // undefined is expected.
    if (happened === 'a change') tellChange();
    expect(await takeFirstState()).toEqual(given);
    expect(takeFirstState()).toBeUndefined();
  },
);

test('the letters requested early at the start are used once for the first list', async () => {
  const asked: MailListQuery[] = [];
  const bridge = scriptedBridge([]);
  const { listMessages } = bridge;
  const cloudConnection = { id: 'c', status: 'connected', methodEpoch: 1 } as const;
  window.velmora = scriptedBridge([], {
    getState: async () => ({ ...initialStateSnapshot, accounts: [{ ...testAccount, cloudConnection }] }),
    async listMessages(query) {
      // The first recorded query is the module's own request, the second comes from opening the
      // document.
      if (query.cacheOnly) asked.push(query);
      return listMessages(query);
    },
  });
  const { takeFirstList } = await readFirstNeeds('letters');
  const { end } = await openSharedDocument(window.velmora);
  end();
  const [early, first] = asked;
  if (!early || !first) throw new Error('A question is missing.');
  // A query without `cacheOnly` returns before the stored list is deleted, so the next line can
  // still take it.
  expect(takeFirstList({ ...first, cacheOnly: false })).toBeUndefined();
  expect(await takeFirstList(first)).toEqual(await listMessages(early));
  expect(takeFirstList(first)).toBeUndefined();
});
