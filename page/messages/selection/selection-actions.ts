import type { MessageSummary } from '../../../shared/mail/message.ts';
import { memoizeLast } from '../../kit/state/memoize.ts';
import { shownGroups } from '../../model/grouping.ts';
import { messageKey } from '../../model/message-keys.ts';
import {
  isCollecting,
  isSelecting,
  type MessageSelection,
  selectionKey,
  updateMessageSelection,
} from '../../model/selection.ts';
import type { WorkspaceBase } from '../../workspace/workspace-base.ts';
import type { WorkspaceCore } from '../../workspace/workspace-core.ts';
import { type ReadingSteps, rowPositions } from '../reading/reading-sequence.ts';
import { createSenderSelection } from './sender-selection.ts';

declare module '../../workspace/workspace.ts' {
  interface Workspace {
    selection: ReturnType<typeof createSelectionActions>;
  }
}

type RowGesture = { ctrlKey: boolean; metaKey: boolean; shiftKey: boolean };

const NONE: ReadonlySet<string> = new Set();

/** Changes the selection on clicks, checkboxes and menus. */
export function createSelectionActions(workspace: WorkspaceBase, { openListed }: ReadingSteps) {
  const { get, set, view } = workspace;

  function currentSelection(): MessageSelection | undefined {
    const { selection } = get();
    return selection?.view === view().signature ? selection : undefined;
  }

  /** The selection can't change while an action uses it or while it is being collected. */
  const isFixed = () => get().busy || isCollecting(currentSelection());

  function takeGesture(message: MessageSummary, gesture: RowGesture, checkbox: boolean): void {
    if (isFixed()) return;
    const { signature, messages, feedEnabled, listMode, spansFolders } = view();
    const selection = currentSelection();
    const key = messageKey(message);
    const adds = gesture.ctrlKey || gesture.metaKey || checkbox;
    const range = gesture.shiftKey;
    if (selection?.sender && (adds || range)) {
      const entry = selectionKey(message, spansFolders);
      if (!selection.sender.messages?.has(entry)) return;
      const keys = selection.keys.symmetricDifference(new Set([entry]));
      set({ selection: { ...selection, keys, anchor: key } });
    } else if (feedEnabled && (adds || range || selection?.mode === 'manual')) {
      const step = { range, keepExisting: adds, checkbox };
      const options = listMode === 'list' ? step : { ...step, rangePositions: rowPositions(expandedRows()) };
      set({ selection: updateMessageSelection(selection, signature, rowPositions(messages), key, options) });
    } else {
      set({ selection: { view: signature, keys: NONE, mode: undefined, anchor: key } });
      openListed(message);
    }
  }

  function expandedRows(): MessageSummary[] {
    const { expandedGroups } = get();
    return shownGroups(get(), view()).flatMap((group) =>
      expandedGroups.has(group.key) ? group.messages : [],
    );
  }

  function openRowMenu(message: MessageSummary, opener: HTMLElement, x: number, y: number): void {
    const { signature, feedEnabled, modalOpen, spansFolders } = view();
    if (isFixed() || !feedEnabled || modalOpen) return;
    const selection = currentSelection();
    const own = messageKey(message);
    const entry = selection?.sender ? selectionKey(message, spansFolders) : own;
    const isSelected = selection?.keys.has(entry) === true;
    if (!isSelected) {
      const mode = selection?.mode ?? 'gesture';
      set({ selection: { view: signature, keys: new Set([own]), mode, anchor: own } });
    }
    set({ rowMenu: { opener, x, y, key: isSelected ? entry : own, view: signature } });
  }

  function selectAll(checked: boolean): void {
    const { signature, messages } = view();
    const keys = messages.map(messageKey);
    const selection = currentSelection();
    set({
      selection: {
        view: signature,
        keys: checked ? new Set(keys) : NONE,
        mode: selection?.mode ?? 'manual',
        anchor: selection?.anchor ?? keys[0],
      },
    });
  }

  function toggleSelectionMode(): void {
    const { signature } = view();
    const selection = currentSelection();
    set({
      selection: isSelecting(selection, signature)
        ? undefined
        : { view: signature, keys: NONE, mode: 'manual', anchor: selection?.anchor },
    });
  }

  return {
    activateRow: (message: MessageSummary, gesture: RowGesture) => takeGesture(message, gesture, false),
    toggleRow: (message: MessageSummary, gesture: RowGesture) => takeGesture(message, gesture, true),
    openRowMenu,
    closeRowMenu: () => set({ rowMenu: undefined }),
    selectAll,
    toggleSelectionMode,
    clearSelection: () => set({ selection: undefined }),
    ...createSenderSelection(workspace),
  };
}

const messagesOf = memoizeLast(
  (
    { sender, keys }: MessageSelection,
    listed: readonly MessageSummary[],
    removedKeys: ReadonlySet<string>,
  ): MessageSummary[] => {
    if (!sender) return listed.filter((message) => keys.has(messageKey(message)));
    const found = [...(sender.messages ?? [])].filter(
      ([key, message]) => keys.has(key) && !removedKeys.has(messageKey(message)),
    );
    // The messages were found earlier, so the listed objects have newer flags.
    const shown = rowPositions(listed);
    return found.map(([, message]) => listed[shown.get(messageKey(message)) ?? -1] ?? message);
  },
);

export function selectedMessages({ get, view }: Pick<WorkspaceCore, 'get' | 'view'>): MessageSummary[] {
  const { selection, feed } = get();
  const { signature, messages } = view();
  return selection?.view === signature ? messagesOf(selection, messages, feed.removedKeys) : [];
}
