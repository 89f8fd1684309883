import type { MessageRef, MessageSummary } from '../../shared/mail/message.ts';
import type { WorkspaceState } from '../workspace/workspace-state.ts';
import { messageKey } from './message-keys.ts';

/** Every message of one sender, found by walking all pages; `messages` is absent while the walk runs. */
type SenderSelection = {
  address: string;
  /** What was searched, in words. */
  scope: string;
  messages?: ReadonlyMap<string, MessageSummary>;
};

export type MessageSelection = {
  /** The view signature; a selection of another view is void. */
  view: string;
  /** Message keys, or selection keys while `sender` is set. */
  keys: ReadonlySet<string>;
  mode: 'manual' | 'gesture' | undefined;
  /** Where a range begins. */
  anchor: string | undefined;
  sender?: SenderSelection;
};

/** The key of a message in a sender selection: copies of one e-mail in several folders are one entry. */
export function selectionKey(message: MessageRef & { emailId?: string }, spansFolders: boolean): string {
  return spansFolders && message.emailId
    ? JSON.stringify([message.accountId, message.emailId])
    : messageKey(message);
}

/** Whether checkboxes and the toolbar of the selection are shown. */
export function isSelecting(selection: MessageSelection | undefined, view: string): boolean {
  if (selection?.view !== view) return false;
  return selection.sender !== undefined || selection.mode === 'manual' || selection.keys.size > 0;
}

/** Whether the messages of a sender are still being looked for. */
export function isCollecting(selection: MessageSelection | undefined): boolean {
  return selection?.sender !== undefined && selection.sender.messages === undefined;
}

/** Whether nothing else can be done to messages now: an action runs, or those that it is for are still looked for. */
export function areMessagesBusy({ busy, selection }: Pick<WorkspaceState, 'busy' | 'selection'>): boolean {
  return busy || isCollecting(selection);
}

/** Message key to place, in the order in which the list shows its rows. */
export type RowPositions = ReadonlyMap<string, number>;
type SelectionStep = {
  range: boolean;
  keepExisting: boolean;
  checkbox: boolean;
  /** The rows that a range can run over, when those are others than the listed ones. */
  rangePositions?: RowPositions;
};

/** The selection after a click with the keys or on the checkbox of a row. */
export function updateMessageSelection(
  previous: MessageSelection | undefined,
  view: string,
  positions: RowPositions,
  key: string,
  { range, keepExisting, checkbox, rangePositions = positions }: SelectionStep,
): MessageSelection {
  const known = previous?.view === view ? previous : undefined;
  const selected = new Set([...(known?.keys ?? [])].filter((listed) => positions.has(listed)));
  // The open row joins what is selected next to it. Clicked itself, it is selected like any other.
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
