import { memoizeLast } from '../../kit/state/memoize.ts';
import { messageKey } from '../../model/message-keys.ts';
import type { OpenMessage } from '../../model/open-message.ts';

type Part = { id: number; messages: readonly OpenMessage[] };

/**
 * Returns a function that divides a list into parts of up to `size` rows. Rows stay in their part while others come and
 * go. So they keep their elements, and the browser keeps the visible ones in place when a list changes above them.
 */
export function createLastingParts(size: number): (messages: readonly OpenMessage[]) => Part[] {
  let partOf = new Map<string, number>();
  let lastId = 0;
  return memoizeLast((messages) => {
    const parts = new Map<number, OpenMessage[]>();
    const ids = new Map<string, number>();
    let id = 0;
    // The lowest part takes the remainder, because the first one must fill the window.
    let room = messages.length % size || size;
    // Upwards, so that new letters on top join the first part as long as it has room.
    for (const message of messages.toReversed()) {
      const key = messageKey(message);
      const former = partOf.get(key);
      if (id === 0 || (former === undefined ? room <= 0 : !parts.has(former))) {
        if (id > 0) room = size;
        lastId += 1;
        id = former ?? lastId;
        parts.set(id, []);
      }
      parts.get(id)?.push(message);
      ids.set(key, id);
      room -= 1;
    }
    partOf = ids;
    return Array.from(parts, ([id, rows]) => ({ id, messages: rows.reverse() })).reverse();
  });
}
