import { requireDesktopBridge } from '../kit/bridge.ts';
import type { WorkspaceBase } from '../workspace/workspace-base.ts';
import type { WorkspaceCore } from '../workspace/workspace-core.ts';
import type { MessageFeed } from './feed/message-feed.ts';

/** Whether the view shows a saved search of one real folder, which another device may have moved. */
export function followsSavedFolder({ get }: WorkspaceCore): boolean {
  const { activeSearchId, globalSearch, scope, exactFolder, snapshot } = get();
  return Boolean(
    activeSearchId && !globalSearch && scope.accountId && exactFolder && snapshot.sync.connected,
  );
}

export function createRefreshMail(workspace: WorkspaceBase, feed: MessageFeed) {
  const { get, set, reporting, reloadFolders, refreshStateSnapshot } = workspace;

  /** What the user expects of "refresh": everything on the screen is asked for again. */
  async function refreshMail(): Promise<void> {
    set({ errorText: '' });
    feed.refreshForUser();
    if (get().scope.accountId) reloadFolders();
    await reporting(
      (async () => {
        if (window.velmora) await requireDesktopBridge().retryMailArchive();
        if (followsSavedFolder(workspace) && !get().savedSearchWork) await refreshStateSnapshot();
      })(),
    );
  }

  return { refreshMail };
}
