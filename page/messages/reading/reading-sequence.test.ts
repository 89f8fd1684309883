/*
 * Runs a whole workspace against a scripted bridge and checks which letter "previous" and "next"
 * reach in grouped, filtered and changing lists. A typical test opens the shared document,
 * switches to grouping by sender, opens a row and then steps by key or by call. Loading and
 * reading are asynchronous, so a test has to wait for the state to settle before it reads the
 * position. The later tests serve pages by hand to cover letters that aren't loaded yet, and the
 * last one covers the keys of the list itself.
 */
import { afterEach, expect, test } from 'vitest';
import type { DesktopBridge } from '../../../shared/bridge/desktop-bridge.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import { shownGroups } from '../../model/grouping.ts';
import { handleReadingKey } from '../../reading/reading-keys.ts';
import { listedMessage } from '../../testing/listed-message.ts';
import { openSharedDocument, scriptedBridge, until, wholeMessage } from '../../testing/scripted-bridge.ts';
import { handleListKey } from '../list/list-keys.ts';
import { readingPosition } from './reading-sequence.ts';

const anna = { name: 'Анна', address: 'anna@example.com' };
const boris = { name: '', address: 'boris@example.com' };
/**
 * Makes one listed letter per uid from the same sender, in the order given, so `by(anna, 5, 3)` is
 * a page of two letters of one group.
 */
const by = (from: typeof anna, ...uids: number[]) => uids.map((uid) => listedMessage(uid, { from }));
/**
 * Each test replaces this with the closing function of the document it opened, so that `afterEach`
 * ends the right one.
 */
let end = () => {};
afterEach(() => end());

/**
 * Methods in `served` go to the scripted bridge along with the messages. The grouping is changed
 * only after the document is open, so the list may still be loading when this returns.
 */
async function openInGroups(messages: MessageSummary[], served: Partial<DesktopBridge> = {}) {
  const opened = await openSharedDocument(scriptedBridge(messages, served));
  end = opened.end;
  opened.workspace.changeGrouping('sender');
  return opened.workspace;
}
/**
 * The event must be cancelable, or `preventDefault` in a handler would have no effect. With an
 * empty key it also serves as the gesture of a plain click, since no modifier is set.
 */
const press = (key: string, more: KeyboardEventInit = {}) =>
  new KeyboardEvent('keydown', { key, cancelable: true, ...more });

test('a list is grouped by sender address, or by name where there is no address', async () => {
  // This differs from Anna's address only in case and a leading space, so both letters must land
  // in one group with a count of 2. The group takes its label from the first of them, "Анна" and
  // not "анна".
  const named = { name: 'анна', address: ' ANNA@example.com' };
  const bare = { name: 'Служба', address: '' };
  const messages = [
    ...by(boris, 9),
    ...by(anna, 8),
    ...by(named, 7),
    ...by(bare, 6),
    ...by({ name: '', address: '' }, 5),
  ];
  const workspace = await openInGroups(messages);
  const groups = shownGroups(workspace.get(), workspace.view());
  expect(groups.map(({ messages: rows, ...head }) => ({ ...head, count: rows.length }))).toEqual([
    { key: 'address:boris@example.com', label: 'boris@example.com', count: 1 },
    { key: 'address:anna@example.com', label: 'Анна', detail: 'anna@example.com', count: 2 },
    { key: 'name:служба', label: 'Служба', count: 1 },
    { key: 'name:', label: 'Неизвестный отправитель', count: 1 },
  ]);
});

// The list is 5, 4, 3, and only 5 and 3 are Anna's. Stepping right from 5 must therefore skip
// Boris's 4 and stop at 3, and the position counts two letters and not three.
test('the arrow keys move through a group of unread letters, including those just read', async () => {
  const workspace = await openInGroups([...by(anna, 5), ...by(boris, 4), ...by(anna, 3)], {
    // The group is worked out from the open letter, so the letter that is read must have the same
    // sender as its row. With another sender the sequence would be that of another group.
    readMessage: async ({ uid }) => ({ ...wholeMessage(uid), from: anna }),
  });
  workspace.search.toggleQuickFilter('unread');
  await until(() => !workspace.get().feed.loading && workspace.view().messages.length === 3);
  workspace.selection.activateRow(workspace.view().messages[0] as MessageSummary, press(''));
  await until(() => workspace.get().reading === 'complete');
  // Opening a letter under the unread filter must not drop its row, or the position would lose its
  // place at once.
  expect(workspace.view().messages).toHaveLength(3);
  expect(readingPosition(workspace.get(), workspace.view())).toMatchObject({
    label: '1 / 2',
    group: 'Анна',
    previous: undefined,
  });

  // The key handler answers whether it took the key: true for the step from 5 to 3, false at the
  // end of the group, where there is nothing to open.
  expect(handleReadingKey(workspace, press('ArrowRight'))).toBe(true);
  await until(() => workspace.get().reading === 'complete');
  expect(workspace.get().openMessage?.uid).toBe(3);
  expect(handleReadingKey(workspace, press('ArrowRight'))).toBe(false);
  expect(handleReadingKey(workspace, press('ArrowLeft'))).toBe(true);
  expect(workspace.get().openMessage?.uid).toBe(5);
});

test('the next starred letter can be opened although the open one has lost its star and left the list', async () => {
  const starred = [5, 4, 3].map((uid) => listedMessage(uid, { starred: true }));
  const workspace = await openInGroups(starred, { updateMessage: async () => {} });
  workspace.openFolder('starred');
  await until(() => !workspace.get().feed.loading && workspace.view().messages.length === 3);
  // The middle letter, uid 4, is opened so that it has a neighbour on both sides once it leaves
  // the list.
  const [, second] = workspace.view().messages as [MessageSummary, MessageSummary];
  workspace.selection.activateRow(second, press(''));
  await until(() => workspace.get().reading === 'complete');
  await workspace.messages.setMessageFlags(second, { starred: false });
  expect(workspace.view().messages).toHaveLength(2);
  // The open letter has no index in the list any more, so its neighbours come from what was
  // remembered when it was opened: 5 before it and 3 after it.
  const { previous, next } = readingPosition(workspace.get(), workspace.view());
  expect([previous?.uid, next?.uid]).toEqual([5, 3]);
  workspace.messages.openNext();
  await until(() => workspace.get().openMessage?.uid === 3 && workspace.get().reading === 'complete');
  expect(readingPosition(workspace.get(), workspace.view()).next).toBeUndefined();
});

test("a letter moved after the user went on isn't offered as the previous one", async () => {
  // Holds the move open until the test resolves it, so that the user can go on to the next letter
  // while the move is still running.
  const moved = Promise.withResolvers<void>();
  const workspace = await openInGroups(by(anna, 5, 3), {
    readMessage: async ({ uid }) => ({ ...wholeMessage(uid), from: anna }),
    moveMessage: async () => {
      await moved.promise;
      return { ok: true, destination: 'Archive' };
    },
  });
  workspace.search.toggleQuickFilter('unread');
  await until(() => !workspace.get().feed.loading && workspace.view().messages.length === 2);
  const [first] = workspace.view().messages as [MessageSummary];
  workspace.selection.activateRow(first, press(''));
  await until(() => workspace.get().reading === 'complete');
  // This isn't awaited here: the step to letter 3 has to happen before the move of letter 5 ends.
  // Awaiting it first would hang, as the promise is resolved only further down.
  const moving = workspace.messages.moveOpenMessage(first, 'archive');
  workspace.messages.openNext();
  moved.resolve();
  await moving;
  expect(workspace.get().openMessage?.uid).toBe(3);
  expect(readingPosition(workspace.get(), workspace.view()).previous).toBeUndefined();
});

// `later` holds the pages after the first, which has only Anna's letter 5. In the first case the
// search passes Boris's page and ends at 3. In the last two it finds nothing and stays at 5, with
// a message only if a page failed.
test.each([
  { name: 'the page that holds it', later: [by(boris, 4), by(anna, 3)], opened: 3, toast: '' },
  { name: 'letters that arrived earlier and are dated later', later: [by(anna, 8, 2)], opened: 8, toast: '' },
  { name: 'the end of the list', later: [by(boris, 4)], opened: 5, toast: '' },
  {
    name: 'a page that fails',
    later: [by(boris, 4), new Error('Нет связи')],
    opened: 5,
    toast: 'Не удалось загрузить следующие письма. Попробуйте ещё раз.',
  },
])('the next letter is searched in further pages up to $name', async ({ later, opened, toast }) => {
  // The cursor counts down from 100 to pick a page: no cursor gives 100 and page 0, `beforeUid` 99
  // gives page 1, and 98 gives page 2. With three pages `hasMore` is true for places 100 and 99
  // and false for 98.
  const pages = [by(anna, 5), ...later];
  const listing = scriptedBridge([]).listMessages;
  const workspace = await openInGroups([], {
    readMessage: async ({ uid }) => ({ ...wholeMessage(uid), from: anna }),
    listMessages: async (request) => {
      // Requests for the cache alone get the empty scripted listing, so that the numbered pages
      // come only from requests to the server.
      if (request.cacheOnly || !listing) return listing?.(request) as never;
      const place = Number(request.cursor?.a?.beforeUid ?? 100);
      const page = pages[100 - place];
      if (page instanceof Error) throw page;
      const hasMore = 100 - place < pages.length - 1;
      const nextCursor = { a: hasMore ? { beforeUid: place - 1, uidValidity: '1' } : null };
      return { ...(await listing(request)), messages: page ?? [], hasMore, nextCursor } as never;
    },
  });
  await until(() => workspace.view().messages.length > 0);
  workspace.selection.activateRow(workspace.view().messages[0] as MessageSummary, press(''));
  await until(() => workspace.get().reading === 'complete');
  workspace.messages.openNext();
  // No further letter of Anna's is loaded, so `openNext` can only leave a pending step. The search
  // is over, with or without success, once that step is gone.
  expect(workspace.get().autoAdvance).toBeDefined();
  await until(() => !workspace.get().autoAdvance);
  expect(workspace.get()).toMatchObject({ openMessage: { uid: opened }, toast });
});

// This runs in the view as it opens, without grouping by sender. After 9, 7 and 5 have been read,
// the second page adds 10 and 8, which must still be offered after 5 and before 4.
test('a letter that a later page adds among those already read is opened next, and none twice', async () => {
  const pages = [by(anna, 9, 7, 5), by(anna, 8, 4, 10)];
  const listing = scriptedBridge([]).listMessages;
  const { workspace, end: close } = await openSharedDocument(
    scriptedBridge([], {
      listMessages: async (request) => {
        // The first request has no cursor for account `a`, so any cursor there means that the
        // second and last page is wanted.
        const isNext = request.cursor?.a !== undefined;
        const nextCursor = { a: isNext ? null : { beforeUid: 5, uidValidity: '1' } };
        const messages = request.cacheOnly ? [] : pages[Number(isNext)];
        return { ...(await listing?.(request)), messages, hasMore: !isNext, nextCursor } as never;
      },
    }),
  );
  end = close;
  const [first] = workspace.view().messages;
  workspace.selection.activateRow(first as MessageSummary, press(''));
  const read = [9];
  // Opens the next letter and notes its uid. It answers false at the end and otherwise the new
  // length of `read`, which is never 0, so the result can drive the loop below.
  const goOn = async () => {
    const { next } = readingPosition(workspace.get(), workspace.view());
    if (!next) return false;
    workspace.messages.openNext();
    await until(() => workspace.get().openMessage?.uid === next.uid);
    return read.push(next.uid);
  };
  await goOn();
  await goOn();
  // The page is loaded while 5 is open, since letters that a page adds are fitted in relative to
  // the open one.
  await workspace.messages.feed.loadMore();
  while (await goOn());
  expect(read).toEqual([9, 7, 5, 10, 8, 4]);
});

test('keys select all letters, delete them and clear the selection, but not while typing', async () => {
  const trashed: number[] = [];
  const { workspace, end: close } = await openSharedDocument(
    scriptedBridge(by(anna, 3, 2, 1), {
      // Notes what was to be deleted and refuses every action, so the letters stay and the
      // selection can still be tested afterwards.
      batchMessages: async (actions) => {
        trashed.push(...actions.map(({ uid }) => uid));
        return actions.map(() => ({ error: 'Нет связи' }));
      },
    }),
  );
  end = close;
  const field = document.createElement('input');
  let inField: boolean | undefined;
  // The handler has to run during a dispatch, because only then is the input the target of the
  // event.
  field.addEventListener('keydown', (event) => {
    inField = handleListKey(workspace, event);
  });
  const selectAll = { code: 'KeyA', ctrlKey: true };
  field.dispatchEvent(press('a', selectAll));
  expect(inField).toBe(false);

  // On a Russian layout the same physical key types "ф", so the shortcut must go by `code` and not
  // by `key`.
  expect(handleListKey(workspace, press('ф', selectAll))).toBe(true);
  expect(workspace.get().selection?.keys.size).toBe(3);
  // A held key repeats. Only a fresh press may delete, so the repeat is refused and the next press
  // is taken.
  expect(handleListKey(workspace, press('Delete', { repeat: true }))).toBe(false);
  expect(handleListKey(workspace, press('Delete'))).toBe(true);
  await until(() => !workspace.get().busy);
  expect(trashed).toEqual([3, 2, 1]);
  expect(handleListKey(workspace, press('Escape'))).toBe(true);
  expect(workspace.get().selection).toBeUndefined();
});
