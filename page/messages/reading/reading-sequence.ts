/*
 * Works out where the open letter stands among those the user is reading through, and moves to the
 * one before or after it. `readingPosition` derives the place from the state alone, while
 * `createReadingSteps` changes the state and opens letters. When a group has no further loaded
 * letter, `openNext` leaves a pending step in `autoAdvance`, and a subscriber loads page after
 * page until a letter turns up, the pages end or the user goes elsewhere. `readingWalk` is shared
 * by both halves: it keeps the neighbours of the open letter and the letters that later pages
 * added among those already passed.
 */
import type { MessageSummary } from '../../../shared/mail/message.ts';
import { memoizeLast } from '../../kit/state/memoize.ts';
import type { MailFeed } from '../../model/feed-state.ts';
import { groupOf, shownGroups } from '../../model/grouping.ts';
import { foldersOf } from '../../model/known-folders.ts';
import { messageKey } from '../../model/message-keys.ts';
import {
  type AutoAdvance,
  inReadingOrder,
  lettersAround,
  placesBeside,
  withMissedLetters,
} from '../../model/reading-walk.ts';
import type { RowPositions } from '../../model/selection.ts';
import type { WorkspaceBase } from '../../workspace/workspace-base.ts';
import type { WorkspaceState } from '../../workspace/workspace-state.ts';
import type { WorkspaceView } from '../../workspace/workspace-view.ts';
import type { MessageOperations } from '../actions/message-operations.ts';
import type { MessageFeed } from '../feed/message-feed.ts';
import { cursorSignature } from '../feed/message-list-request.ts';

/**
 * A pending step is valid only while all of these stay as they were when it began. `status` and
 * `visited` are left out because they change as the step goes on.
 */
const PLACE = ['view', 'group', 'anchor', 'readRevision'] as const;

/** The position of the open message in the reading sequence. */
type ReadingPosition = {
  /** "2 / 1248", or empty if the message isn't in the sequence. */
  label: string;
  /**
   * The label of the open message's group, absent in a plain list or when the message isn't in the
   * sequence.
   */
  group: string | undefined;
  previous: MessageSummary | undefined;
  next: MessageSummary | undefined;
  /** Whether the next message may be on a page that isn't loaded yet. */
  canFetchNext: boolean;
};

export const rowPositions = memoizeLast(
  (messages: readonly MessageSummary[]): RowPositions =>
    new Map(messages.map((message, index) => [messageKey(message), index])),
);

/** Groups of different views or groupings may have the same name. */
const groupedView = ({ signature, listMode }: WorkspaceView) => JSON.stringify([signature, listMode]);

/**
 * The group depends on the list mode and on the folders known for the message, so the open message
 * must go through the same function wherever its group is compared.
 */
const ofMessage = (message: MessageSummary, state: WorkspaceState, { listMode }: WorkspaceView) =>
  groupOf(message, listMode, foldersOf(message, state));

/** The messages that "previous" and "next" go through: the list, or the group of the open message. */
function readingSequence(state: WorkspaceState, view: WorkspaceView): readonly MessageSummary[] {
  // This order can differ from the one on the screen, as letters added by a later page may be read
  // after the open one although they are listed above it.
  return inReadingOrder(shownSequence(state, view), state.readingWalk);
}

/**
 * In a grouped view without an open message, or when its group isn't shown, the sequence is empty.
 */
function shownSequence(state: WorkspaceState, view: WorkspaceView): readonly MessageSummary[] {
  const { openMessage } = state;
  if (view.listMode === 'list') return view.messages;
  const key = openMessage && ofMessage(openMessage, state, view)?.key;
  return shownGroups(state, view).find((group) => group.key === key)?.messages ?? [];
}

export function readingPosition(state: WorkspaceState, view: WorkspaceView): ReadingPosition {
  const { openMessage, feed, readingWalk } = state;
  const messages = readingSequence(state, view);
  const positions = rowPositions(messages);
  const openKey = openMessage ? messageKey(openMessage) : '';
  const index = positions.get(openKey) ?? -1;
  // At index 1 of 3 the label is "2 / 3" and the neighbours are 0 and 2. At either end the index
  // falls outside the array and gives undefined. A message that has left the list has index -1,
  // and its neighbours are then found from the walk.
  const [previous, next] = index < 0 ? placesBeside(readingWalk, openKey, positions) : [index - 1, index + 1];
  const inGroup = index >= 0 && view.listMode !== 'list';
  return {
    label: index < 0 ? '' : `${index + 1} / ${messages.length}`,
    group: inGroup && openMessage ? ofMessage(openMessage, state, view)?.label : undefined,
    previous: messages[previous],
    next: messages[next],
    canFetchNext: inGroup && feed.hasMore,
  };
}

export type ReadingSteps = ReturnType<typeof createReadingSteps>;

export function createReadingSteps(
  workspace: WorkspaceBase,
  feed: MessageFeed,
  { openMessage }: MessageOperations,
) {
  const { get, set, view, showToast } = workspace;

  // Starts a new walk, so detours of an earlier one are forgotten. The walk must be set first,
  // because `walkTo` adds the neighbours to the one in the state.
  function openListed(message: MessageSummary): void {
    set({ readingWalk: { from: messageKey(message), detours: [] } });
    walkTo(message);
  }

  /** Opens a message of the reading sequence and remembers its neighbours, in case it leaves the list. */
  function walkTo(message: MessageSummary): void {
    // The neighbours are taken before the message opens. If none are found, the walk stays as it
    // is.
    const { readingWalk } = get();
    const around = lettersAround(readingSequence(get(), view()), messageKey(message));
    // This ends a pending step to the next letter.
    set({
      autoAdvance: undefined,
      ...(readingWalk && around && { readingWalk: { ...readingWalk, around } }),
    });
    void openMessage(message);
  }

  function openPrevious(): void {
    const { previous } = readingPosition(get(), view());
    if (previous) walkTo(previous);
  }

  // Setting `autoAdvance` is enough to start the search, as `advance` listens to the state. A step
  // that is already pending isn't started again.
  function openNext(): void {
    const { next, canFetchNext } = readingPosition(get(), view());
    if (next) walkTo(next);
    else if (canFetchNext && !get().autoAdvance) {
      const place = advancePlace();
      if (place) set({ autoAdvance: { ...place, visited: new Set(), status: 'ready' } });
    }
  }

  // Describes what a step depends on. `advance` computes it anew and compares, and gets undefined
  // if no message is open or it has no group.
  function advancePlace() {
    const { openMessage: open, openRevision } = get();
    const group = open && ofMessage(open, get(), view())?.key;
    if (!group) return undefined;
    return { view: groupedView(view()), group, anchor: messageKey(open), readRevision: openRevision };
  }

  /** Continues a pending step once the page that it waits for has loaded. */
  function advance(): void {
    // The place is checked before the waiting, so a step that has lost its place is dropped even
    // while a page is loading.
    const { autoAdvance, reading, feed: list } = get();
    if (!autoAdvance) return;
    const place = advancePlace();
    const isWaiting = list.loading || list.refreshing || list.loadingMore || reading === 'loading';
    if (!place || !PLACE.every((field) => autoAdvance[field] === place[field])) {
      set({ autoAdvance: undefined });
    } else if (autoAdvance.status !== 'loading' && !isWaiting) step(autoAdvance, list);
  }

  function step(autoAdvance: AutoAdvance, { cursor, hasMore }: MailFeed): void {
    const { next } = readingPosition(get(), view());
    if (next) {
      walkTo(next);
      return;
    }
    // Without a next letter the step loads a page, or ends. It ends quietly when no pages are
    // left, and with a message when a page failed or when more is promised at a cursor already
    // visited, which would otherwise loop forever.
    const { status, visited } = autoAdvance;
    const position = cursorSignature(cursor);
    if (status === 'ready' && hasMore && !visited.has(position)) {
      void fetchPage({ ...autoAdvance, visited: new Set([...visited, position]) });
      return;
    }
    set({ autoAdvance: undefined });
    if (status === 'failed' || (status === 'ready' && hasMore)) {
      showToast('Не удалось загрузить следующие письма. Попробуйте ещё раз.');
    }
  }

  async function fetchPage(autoAdvance: AutoAdvance): Promise<void> {
    const loading: AutoAdvance = { ...autoAdvance, status: 'loading' };
    set({ autoAdvance: loading });
    const outcome = await feed.loadMore();
    // The object itself marks this fetch. If the step was cleared or replaced meanwhile, the
    // outcome belongs to nobody and is dropped.
    if (get().autoAdvance !== loading) return;
    // A state of "ready" makes `advance` look for the next letter again, and load another page if
    // there is still none.
    set({ autoAdvance: { ...loading, status: outcome === 'loaded' ? 'ready' : outcome } });
  }

  let known = get().feed.messages;
  workspace.subscribe(() => {
    const { feed: list, openMessage: open, readingWalk } = get();
    if (list.messages === known) return;
    // Filled only when the list changed by loading more during a walk, so a refresh adds no
    // detours. `known` must still be the old list here.
    const before = new Set(list.loadingMore && open && readingWalk ? known.map(messageKey) : []);
    // Updated before the state is set below, so that a call caused by that change returns at the
    // check above.
    known = list.messages;
    if (before.size === 0 || !open || !readingWalk) return;
    const order = readingSequence(get(), view());
    set({ readingWalk: withMissedLetters(readingWalk, order, messageKey(open), before) });
  });
  workspace.subscribe(advance);
  return { openListed, openPrevious, openNext };
}
