import { isCommand, isLetter } from '../kit/hands/key-events.ts';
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
      // While the demo is open, the keys belong to the demo's workspace.
      if (workspace.get().demoOpen) return;
      if (event.defaultPrevented || event.isComposing || handleReadingKey(workspace, event)) return;
      if (event.key === 'Escape') goBack(workspace);
      else if (event.key === 'F6') goToPane(workspace, event);
      else if (isCommand(event) && !event.altKey) handleCommand(workspace, event);
    },
    { signal },
  );
}

/** Escape ends the search first, then closes the pane that covers the list in a narrow window. */
function goBack({ get, view, closeFolders, closeOpenMessage, search }: Workspace): void {
  if (view().modalOpen) return;
  if (get().globalSearch) search.closeGlobalSearch();
  else if (get().foldersPaneOpen) closeFolders();
  else if (isNarrowLayout()) closeOpenMessage();
}

function goToPane({ view }: Workspace, event: KeyboardEvent): void {
  event.preventDefault();
  if (!view().modalOpen) focusNextPane(event.shiftKey ? -1 : 1);
}

function handleCommand(workspace: Workspace, event: KeyboardEvent): void {
  const { get, view } = workspace;
  const is = (letter: string) => isLetter(event, letter);
  if (is('n')) {
    // Without this, the browser behind the window would open a window of its own, even when no letter can be written now.
    event.preventDefault();
    if (view().modalOpen) return;
    if (view().accounts.length > 0 && view().desktop) workspace.startCompose();
  } else if (view().modalOpen) return;
  else if (event.shiftKey && is('k')) {
    if (get().snapshot.savedSearches.length === 0) return;
    event.preventDefault();
    if (isSidebarHidden()) workspace.set({ foldersPaneOpen: true });
    focusSavedSearch();
  } else if (!event.shiftKey && (is('k') || is('f'))) {
    event.preventDefault();
    if (isNarrowLayout()) workspace.closeOpenMessage();
    workspace.search.openGlobalSearch();
    focusSearchField();
  }
}
