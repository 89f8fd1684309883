import { readFavoriteAccounts } from '../accounts/rail/favorite-accounts.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { keepRowsSteady } from '../messages/list/steady-rows.ts';
import { keepConsistent } from '../workspace/consistency.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { initialStateSnapshot, type WorkspaceState } from '../workspace/workspace-state.ts';
import { createViewDeriver } from '../workspace/workspace-view.ts';
import { PROGRAM_TASKS, runTasks, SCREEN_TASKS } from './background-tasks.ts';
import { listenToShortcuts } from './shortcuts.ts';

/** Starts everything that keeps the screen up to date. The returned function ends it. */
export function startWorkspace(workspace: Workspace): () => void {
  const { set } = workspace;
  const ended = new AbortController();
  const { signal } = ended;
  followView(workspace, signal);
  const systemTheme = matchMedia('(prefers-color-scheme: dark)');
  systemTheme.addEventListener('change', () => set({ systemDark: systemTheme.matches }), { signal });
  followTitleBar(signal);
  if (window.velmora) {
    runTasks(PROGRAM_TASKS, workspace, signal);
    void openProfile(workspace, signal);
  } else set({ starting: false });
  return () => ended.abort();
}

/** Keeps the list in step with the view and listens to the keys until `signal` ends. The demo needs the same. */
export function followView(workspace: Workspace, signal: AbortSignal): void {
  const { get, view } = workspace;
  const { feed } = workspace.messages;
  keepRowsSteady(workspace, signal);
  keepConsistent(workspace, signal);
  const deriveCovered = createViewDeriver();
  const follow = () => {
    // An empty search only covers the list, so the list below it goes on loading.
    const isCovered = view().emptyGlobalSearch;
    const shown = isCovered ? deriveCovered({ ...get(), globalSearch: undefined }) : view();
    const { feedEnabled, listQuery, accountsInView } = shown;
    feed.follow(feedEnabled ? listQuery : undefined, accountsInView, get().reload);
  };
  const unsubscribe = workspace.subscribe(follow);
  signal.addEventListener('abort', () => {
    unsubscribe();
    feed.close();
  });
  follow();
  listenToShortcuts(workspace, signal);
  runTasks(SCREEN_TASKS, workspace, signal);
}

/** Before the profile is read, an empty snapshot may belong to a newcomer or to a user whose mail is locked. */
export function isProfileKnown({ snapshot }: WorkspaceState): boolean {
  return !window.velmora || snapshot !== initialStateSnapshot;
}

/** In a window without a frame the system's buttons cover part of the top bar, which leaves them room. */
function followTitleBar(signal: AbortSignal): void {
  const overlay = (navigator as Navigator & { windowControlsOverlay?: EventTarget & { visible: boolean } })
    .windowControlsOverlay;
  if (!overlay) return;
  const mark = () =>
    document.documentElement.toggleAttribute('data-window-controls-overlay', overlay.visible);
  overlay.addEventListener('geometrychange', mark, { signal });
  mark();
}

async function openProfile(workspace: Workspace, signal: AbortSignal): Promise<void> {
  const { get, set, showError } = workspace;
  set({ starting: true });
  try {
    await load(workspace, signal);
    if (signal.aborted) return;
    const syncing = requireDesktopBridge().startAutomaticSync();
    // The first list can load before sync has answered.
    set({ starting: false });
    await syncing;
  } catch (failure) {
    const text = errorMessage(failure);
    if (isProfileKnown(get())) showError(text);
    else set({ startFailure: { text, retry: () => openProfile(workspace, signal) } });
  }
  set({ starting: false });
}

async function load(workspace: Workspace, signal: AbortSignal): Promise<void> {
  await workspace.refreshStateSnapshot();
  if (signal.aborted) return;
  await workspace.initializeMainAppearance();
  if (signal.aborted) return;
  await handOverFavorites(workspace);
}

/** Earlier versions kept the favourites in the page. */
async function handOverFavorites({ get, refreshStateSnapshot }: Workspace): Promise<void> {
  const { accounts, railFavoriteAccounts } = get().snapshot;
  if (railFavoriteAccounts) return;
  const favorites = readFavoriteAccounts();
  const accountIds = accounts.map(({ id }) => id).filter((id) => favorites.has(id));
  if (accountIds.length === 0) return;
  await requireDesktopBridge().setRailFavoriteAccounts({ accountIds, initialize: true });
  await refreshStateSnapshot();
}
