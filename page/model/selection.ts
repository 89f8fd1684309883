import type { MessageRef, MessageSummary } from '../../shared/mail/message.ts';
import { messageKey } from './message-keys.ts';

/** All messages of one sender on all pages. `messages` is missing while they are being collected. */
type SenderSelection = {
  address: string;
  /** A description of the searched folders and filters. */
  scope: string;
  messages?: ReadonlyMap<string, MessageSummary>;
};

export type MessageSelection = {
  /** The signature of the view that the selection belongs to. */
  view: string;
  /** Message keys, or selection keys while `sender` is set. */
  keys: ReadonlySet<string>;
  mode: 'manual' | 'gesture' | undefined;
  /** The row where a range starts. */
  anchor: string | undefined;
  sender?: SenderSelection;
};

/** The key of a message in a sender selection, where copies of one e-mail in several folders count once. */
export function selectionKey(message: MessageRef & { emailId?: string }, spansFolders: boolean): string {
  return spansFolders && message.emailId
    ? JSON.stringify([message.accountId, message.emailId])
    : messageKey(message);
}

export function isSelecting(selection: MessageSelection | undefined, view: string): boolean {
  if (selection?.view !== view) return false;
  return selection.sender !== undefined || selection.mode === 'manual' || selection.keys.size > 0;
}

export function isCollecting(selection: MessageSelection | undefined): boolean {
  return selection?.sender !== undefined && selection.sender.messages === undefined;
}

/** Whether actions on messages must wait: another action is running, or a sender's messages are still being collected. */
export function areMessagesBusy({
  busy,
  selection,
}: {
  busy: boolean;
  selection: MessageSelection | undefined;
}): boolean {
  return busy || isCollecting(selection);
}

/** The position of each message key in the shown list. */
export type RowPositions = ReadonlyMap<string, number>;
type SelectionStep = {
  range: boolean;
  keepExisting: boolean;
  checkbox: boolean;
  /** The rows that a range can cover, if they differ from the listed ones. */
  rangePositions?: RowPositions;
};

/** The selection after a click on a row or its checkbox. */
export function updateMessageSelection(
  previous: MessageSelection | undefined,
  view: string,
  positions: RowPositions,
  key: string,
  { range, keepExisting, checkbox, rangePositions = positions }: SelectionStep,
): MessageSelection {
  const known = previous?.view === view ? previous : undefined;
  const selected = new Set([...(known?.keys ?? [])].filter((listed) => positions.has(listed)));
  // Ctrl+click on another row also selects the open row. A click on the open row itself selects only that one.
  const startsFromClick = known?.mode === undefined && keepExisting && !checkbox && known?.anchor !== key;
  if (startsFromClick && known?.anchor !== undefined && positions.has(known.anchor)) {
    selected.add(known.anchor);
  }
  const mode = known?.mode === 'manual' ? 'manual' : 'gesture';
  const end = rangePositions.get(key);
  if (!range || end === undefined) {
    return { view, keys: selected.symmetricDifference(new Set([key])), mode, anchor: key };
  }
  const start = rangePositions.get(known?.anchor ?? key);
  const [first, last] = [Math.min(start ?? end, end), Math.max(start ?? end, end)];
  const rows = new Set<string>();
  for (const [row, position] of rangePositions) if (position >= first && position <= last) rows.add(row);
  const anchor = start === undefined ? key : (known?.anchor ?? key);
  if (checkbox && selected.has(key)) return { view, keys: selected.difference(rows), mode, anchor };
  return { view, keys: keepExisting ? selected.union(rows) : rows, mode, anchor };
}
