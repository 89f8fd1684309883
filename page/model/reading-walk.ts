import type { MessageSummary } from '../../shared/mail/message.ts';
import { memoizeLast } from '../kit/state/memoize.ts';
import { messageKey } from './message-keys.ts';
import type { RowPositions } from './selection.ts';

/**
 * The path of a reader through the list. Servers return letters by arrival and the list sorts them by date, so a new
 * page may add letters above the open one. They are read next, before the path continues.
 */
export type ReadingWalk = {
  /** The key of the first letter. */
  from: string;
  detours: readonly { after: string; keys: readonly string[] }[];
  /** The neighbours of the open letter when it was opened, nearest first. */
  around?: { open: string; before: readonly string[]; after: readonly string[] };
};

/** A pending step to a next message that is not loaded yet. */
export type AutoAdvance = {
  view: string;
  group: string;
  anchor: string;
  readRevision: number;
  visited: ReadonlySet<string>;
  status: 'ready' | 'loading' | 'interrupted' | 'failed';
};

export function lettersAround(order: readonly MessageSummary[], open: string): ReadingWalk['around'] {
  const keys = order.map(messageKey);
  const place = keys.indexOf(open);
  return place < 0
    ? undefined
    : { open, before: keys.slice(0, place).reverse(), after: keys.slice(place + 1) };
}

/** The neighbours of a letter that is no longer listed, such as one that has just lost its star. */
export function placesBeside(
  walk: ReadingWalk | undefined,
  open: string,
  positions: RowPositions,
): [previous: number, next: number] {
  const around = walk?.around?.open === open ? walk.around : undefined;
  const nearest = (keys: readonly string[] = []) =>
    positions.get(keys.find((key) => positions.has(key)) ?? '') ?? -1;
  return [nearest(around?.before), nearest(around?.after)];
}

export const inReadingOrder = memoizeLast(
  (messages: readonly MessageSummary[], walk: ReadingWalk | undefined): readonly MessageSummary[] => {
    let order = messages;
    for (const { after, keys } of walk?.detours ?? []) {
      const detour = order.filter((message) => keys.includes(messageKey(message)));
      const others = order.filter((message) => !keys.includes(messageKey(message)));
      const place = others.findIndex((message) => messageKey(message) === after) + 1;
      if (place > 0) order = others.toSpliced(place, 0, ...detour);
    }
    return order;
  },
);

/** The walk after a new page. `order` includes the new letters, `known` holds the earlier ones. */
export function withMissedLetters(
  walk: ReadingWalk,
  order: readonly MessageSummary[],
  open: string,
  known: ReadonlySet<string>,
): ReadingWalk {
  const keys = order.map(messageKey);
  // A walk that began at the top of the list includes everything above it.
  const isFromTop = keys.find((key) => known.has(key)) === walk.from;
  const start = isFromTop ? 0 : keys.indexOf(walk.from);
  const passed = start < 0 ? [] : keys.slice(start, Math.max(0, keys.indexOf(open)));
  const missed = passed.filter((key) => !known.has(key));
  return missed.length > 0 ? { ...walk, detours: [...walk.detours, { after: open, keys: missed }] } : walk;
}
