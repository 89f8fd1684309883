import type { MessageSummary } from '../../shared/mail/message.ts';
import type { OpenMessage } from '../workspace/workspace-state.ts';
import { messageKey } from './message-keys.ts';

/** Rows that a pointer is about to click, or has just clicked. They stay where they are until it is elsewhere. */
export type HeldRows = {
  /** The view signature: another list has rows of its own. */
  view: string;
  messages: readonly OpenMessage[];
  /** Set when no other row stays than the one that was clicked. */
  clicked?: string | undefined;
};

/**
 * The list with its held rows, in their present state. `listed` also has the letters that a filter has just taken out, such
 * as one that was read. `replaced` leads from a letter's provisional place to its real one.
 */
export function withHeldRows(
  messages: OpenMessage[],
  listed: readonly OpenMessage[],
  replaced: ReadonlyMap<string, MessageSummary>,
  held: HeldRows | undefined,
): OpenMessage[] {
  if (!held) return messages;
  const byKey = new Map(listed.map((message) => [messageKey(message), message]));
  if (held.clicked !== undefined) return withClickedRow(messages, byKey.get(held.clicked), held);
  const rows = held.messages.map((message) => {
    const place = replaced.get(messageKey(message)) ?? message;
    return byKey.get(messageKey(place)) ?? message;
  });
  const staying = new Set(rows);
  const last = messages.findLastIndex((message) => staying.has(message));
  // What follows the last of them, such as the next page, moves none.
  const shown = [...rows, ...messages.slice(last + 1)];
  return isSame(shown, messages) ? messages : shown;
}

function withClickedRow(
  messages: OpenMessage[],
  row: OpenMessage | undefined,
  { messages: before, clicked }: HeldRows,
): OpenMessage[] {
  if (!row || messages.includes(row)) return messages;
  const keys = before.map(messageKey);
  const below = new Set(keys.slice(keys.indexOf(clicked ?? '') + 1));
  const next = messages.findIndex((message) => below.has(messageKey(message)));
  return messages.toSpliced(next < 0 ? messages.length : next, 0, row);
}

const isSame = <Entry>(a: readonly Entry[], b: readonly Entry[]) =>
  a.length === b.length && a.every((entry, index) => entry === b[index]);
