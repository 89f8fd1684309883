/*
 * Keeps the selection of the message list and turns it back into messages for the actions that
 * need them. A selection carries the signature of the view it was made in and counts as empty in
 * another view, so a change of view needs no clean-up here. The selecting functions replace the
 * set of keys and never change it in place.
 */
import type { MessageSummary } from '../../shared/mail/message.ts';
import type { WorkspaceCore } from '../workspace/workspace-core.ts';
import { messageKey } from './message-keys.ts';
import type { MessageOperations } from './message-operations.ts';

/** The keys held during a click. */
export type RowGesture = { ctrlKey: boolean; metaKey: boolean; shiftKey: boolean };
export type SelectionActions = ReturnType<typeof createSelectionActions>;

const NONE: ReadonlySet<string> = new Set();

/** What clicks, checkboxes and menus do to the selection of the list. */
export function createSelectionActions(core: WorkspaceCore, { openMessage }: MessageOperations) {
  const { get, set, view } = core;

  function selectedKeys(): ReadonlySet<string> {
    const { selection } = get();
    return selection?.view === view().signature ? selection.keys : NONE;
  }

  // Without keys there is no selection at all, so unticking the last row ends it.
  function select(keys: ReadonlySet<string>, anchor: string | undefined): void {
    const { signature } = view();
    set({ selection: keys.size > 0 ? { view: signature, keys, mode: 'gesture', anchor } : undefined });
  }

  function toggleRow(message: MessageSummary, _gesture: RowGesture): void {
    const key = messageKey(message);
    // Adds the key if it is absent and removes it if present: with a and b selected, toggling b
    // leaves a. The row becomes the anchor either way.
    select(selectedKeys().symmetricDifference(new Set([key])), key);
  }

  function activateRow(message: MessageSummary, gesture: RowGesture): void {
    if (get().busy) return;
    if (gesture.ctrlKey || gesture.metaKey) toggleRow(message, gesture);
    else void openMessage(message);
  }

  function openRowMenu(message: MessageSummary, opener: HTMLElement, x: number, y: number): void {
    const key = messageKey(message);
    if (get().busy || !view().listInteractive || view().modalOpen) return;
    // A menu opened on a selected row keeps the whole selection; on another row it selects that
    // row alone.
    if (!selectedKeys().has(key)) select(new Set([key]), key);
    set({ rowMenu: { opener, x, y, key, view: view().signature } });
  }

  function selectAll(checked: boolean): void {
    select(checked ? new Set(view().messages.map(messageKey)) : NONE, undefined);
  }

  /** Starts an empty selection with checkboxes, or ends the one there is. */
  function toggleSelectionMode(): void {
    const { selection } = get();
    const { signature } = view();
    // A selection made in another view doesn't count, so the mode starts afresh here instead of
    // ending.
    const selecting = selection?.view === signature && selection.mode !== undefined;
    set({
      selection: selecting
        ? undefined
        : { view: signature, keys: NONE, mode: 'manual', anchor: selection?.anchor },
    });
  }

  return {
    activateRow,
    toggleRow,
    openRowMenu,
    closeRowMenu: () => set({ rowMenu: undefined }),
    selectAll,
    toggleSelectionMode,
    clearSelection: () => set({ selection: undefined }),
  };
}

/** The messages that an action on the selection concerns. */
export function selectedMessages({ get, view }: Pick<WorkspaceCore, 'get' | 'view'>): MessageSummary[] {
  const { selection, feed } = get();
  const { signature, messages } = view();
  if (!selection || selection.view !== signature) return [];
  // The result follows the order of the list, and keys whose message isn't in the view are left
  // out.
  if (!selection.sender) return messages.filter((message) => selection.keys.has(messageKey(message)));
  // Here the keys are those of the sender's map, which may differ from message keys, so removed
  // messages are checked by `messageKey`. While the search still runs there is no map, and the
  // result is empty.
  const found = [...(selection.sender.messages ?? [])].filter(
    ([key, message]) => selection.keys.has(key) && !feed.removedKeys.has(messageKey(message)),
  );
  return found.map(([, message]) => message);
}
