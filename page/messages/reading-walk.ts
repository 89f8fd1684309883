import type { MessageSummary } from '../../shared/mail/message.ts';
import { memoizeLast } from '../kit/memoize.ts';
import { messageKey } from '../model/message-keys.ts';
import type { RowPositions } from '../model/selection.ts';

/**
 * The way of a reader down the list. Servers hand out letters as they arrived and the list shows them by date, so the
 * next page may put some among those that were passed already. They are read next, before the way goes on.
 */
export type ReadingWalk = {
  /** Where it began. */
  from: string;
  detours: readonly { after: string; keys: readonly string[] }[];
  /** The letters around the open one when it was opened, the nearest first. */
  around?: { open: string; before: readonly string[]; after: readonly string[] };
};

/** What stands around a letter in the order of reading. */
export function lettersAround(order: readonly MessageSummary[], open: string): ReadingWalk['around'] {
  const keys = order.map(messageKey);
  const place = keys.indexOf(open);
  return place < 0
    ? undefined
    : { open, before: keys.slice(0, place).reverse(), after: keys.slice(place + 1) };
}

/**
 * Where the way goes on before and after a letter that is no longer listed. It leaves a list of unread ones as soon as it
 * is read.
 */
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

/** The walk after a page has come: `order` holds its letters, too, and `known` those from before it. */
export function withMissedLetters(
  walk: ReadingWalk,
  order: readonly MessageSummary[],
  open: string,
  known: ReadonlySet<string>,
): ReadingWalk {
  const keys = order.map(messageKey);
  // Whoever began at the top of the list wanted to see all of it.
  const isFromTop = keys.find((key) => known.has(key)) === walk.from;
  const start = isFromTop ? 0 : keys.indexOf(walk.from);
  const passed = start < 0 ? [] : keys.slice(start, Math.max(0, keys.indexOf(open)));
  const missed = passed.filter((key) => !known.has(key));
  return missed.length > 0 ? { ...walk, detours: [...walk.detours, { after: open, keys: missed }] } : walk;
}
