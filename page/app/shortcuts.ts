import { isCommand } from '../kit/key-events.ts';
import { isSelecting } from '../model/selection.ts';
import { handleReadingKey } from '../reading/reading-keys.ts';
import {
  focusNextPane,
  focusSavedSearch,
  focusSearchField,
  isSidebarHidden,
} from '../workspace/landmarks.ts';
import { isNarrowLayout } from '../workspace/pane-layout.ts';
import type { Workspace } from '../workspace/workspace.ts';

/** The keys that work everywhere in the window. */
export function listenToShortcuts(workspace: Workspace, signal: AbortSignal): void {
  document.addEventListener(
    'keydown',
    (event) => {
      if (event.defaultPrevented || event.isComposing || handleReadingKey(workspace, event)) return;
      if (event.key === 'Escape') goBack(workspace);
      else if (event.key === 'F6') goToPane(workspace, event);
      else if (isCommand(event) && !event.altKey) handleCommand(workspace, event);
    },
    { signal },
  );
}

/** One step at a time: a letter that covers the list goes before the search that found it. */
function goBack(workspace: Workspace): void {
  const { get, set, view, closeOpenMessage, search, selection } = workspace;
  if (get().foldersPaneOpen) set({ foldersPaneOpen: false });
  else if (view().modalOpen) return;
  else if (get().openMessage && isNarrowLayout()) closeOpenMessage();
  else if (isSelecting(get().selection, view().signature)) selection.clearSelection();
  else if (get().globalSearch) search.closeGlobalSearch();
}

function goToPane({ view }: Workspace, event: KeyboardEvent): void {
  event.preventDefault();
  if (!view().modalOpen) focusNextPane(event.shiftKey ? -1 : 1);
}

function handleCommand(workspace: Workspace, event: KeyboardEvent): void {
  const { get, view } = workspace;
  // On a Russian layout the key that carries K types another letter.
  const is = (letter: string) =>
    event.key.toLowerCase() === letter || event.code === `Key${letter.toUpperCase()}`;
  if (is('n')) {
    event.preventDefault();
    if (!view().modalOpen && view().accounts.length > 0 && !get().demo) workspace.startCompose();
  } else if (view().modalOpen) return;
  else if (event.shiftKey && is('k')) {
    if (get().demo || get().snapshot.savedSearches.length === 0) return;
    event.preventDefault();
    if (isSidebarHidden()) workspace.set({ foldersPaneOpen: true });
    focusSavedSearch();
  } else if (!event.shiftKey && (is('k') || is('f'))) {
    event.preventDefault();
    if (get().globalSearch && isNarrowLayout()) workspace.closeOpenMessage();
    workspace.search.openGlobalSearch();
    focusSearchField();
  }
}
