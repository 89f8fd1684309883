import type { MessageSummary } from '../../shared/mail/message.ts';
import { messageKey } from './message-keys.ts';

/** Where rows stood when a pointer came upon them. They stay there until it has clicked or is gone. */
export type HeldRows = {
  /** The view signature: another list has rows of its own. */
  view: string;
  keys: readonly string[];
  /** Set when no other row stays than the one that was clicked. */
  clicked?: string | undefined;
};

/**
 * The list with its held rows. `listed` also has the letters that a filter has just taken out, such as one that was read;
 * those that are gone from there leave at once. `replaced` leads from a letter's provisional place to its real one.
 */
export function withHeldRows<Message extends MessageSummary>(
  messages: Message[],
  listed: readonly Message[],
  replaced: ReadonlyMap<string, MessageSummary>,
  held: HeldRows | undefined,
): Message[] {
  if (!held) return messages;
  const byKey = new Map(listed.map((message) => [messageKey(message), message]));
  const find = (key: string) => {
    const settled = replaced.get(key);
    return byKey.get(settled ? messageKey(settled) : key);
  };
  if (held.clicked !== undefined) return withClickedRow(messages, find(held.clicked), held);
  const rows = held.keys.map(find).filter((row) => row !== undefined);
  const staying = new Set(rows);
  const last = messages.findLastIndex((message) => staying.has(message));
  // What follows the last of them, such as the next page, moves none.
  const shown = [...rows, ...messages.slice(last + 1)];
  return isSame(shown, messages) ? messages : shown;
}

function withClickedRow<Message extends MessageSummary>(
  messages: Message[],
  row: Message | undefined,
  { keys, clicked = '' }: HeldRows,
): Message[] {
  if (!row || messages.includes(row)) return messages;
  const below = new Set(keys.slice(keys.indexOf(clicked) + 1));
  const next = messages.findIndex((message) => below.has(messageKey(message)));
  return messages.toSpliced(next < 0 ? messages.length : next, 0, row);
}

const isSame = <Entry>(a: readonly Entry[], b: readonly Entry[]) =>
  a.length === b.length && a.every((entry, index) => entry === b[index]);
