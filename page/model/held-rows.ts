import type { MessageSummary } from '../../shared/mail/message.ts';
import { messageKey } from './message-keys.ts';
import type { OpenMessage } from './open-message.ts';

/** Rows that stay in the list although it has changed. */
export type HeldRows = {
  /** The signature of the view that the rows belong to. */
  view: string;
  messages: readonly OpenMessage[];
};

/**
 * Puts the held rows into the list, with their current state. `listed` includes letters that a filter has just
 * removed, such as one that has lost its star. `replaced` leads from a letter's provisional place to its real one.
 */
export function withHeldRows(
  messages: OpenMessage[],
  listed: readonly OpenMessage[],
  replaced: ReadonlyMap<string, MessageSummary>,
  held: HeldRows | undefined,
): OpenMessage[] {
  if (!held || held.messages === messages) return messages;
  const byKey = new Map(listed.map((message) => [messageKey(message), message]));
  const rows = held.messages.map((message) => {
    const place = replaced.get(messageKey(message)) ?? message;
    return byKey.get(messageKey(place)) ?? message;
  });
  const staying = new Set(rows);
  const last = messages.findLastIndex((message) => staying.has(message));
  // Rows after the last held one, such as the next page, don't move any held row.
  const shown = [...rows, ...messages.slice(last + 1)];
  return isSame(shown, messages) ? messages : shown;
}

const isSame = <Entry>(a: readonly Entry[], b: readonly Entry[]) =>
  a.length === b.length && a.every((entry, index) => entry === b[index]);
