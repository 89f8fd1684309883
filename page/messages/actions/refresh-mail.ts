import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import type { WorkspaceBase } from '../../workspace/workspace-base.ts';
import type { WorkspaceCore } from '../../workspace/workspace-core.ts';
import type { MessageFeed } from '../feed/message-feed.ts';

/** Whether a saved search of one real folder is open, which another device may have renamed or moved. */
export function followsSavedFolder({ get }: WorkspaceCore): boolean {
  const { activeSearchId, globalSearch, scope, exactFolder, snapshot } = get();
  return Boolean(
    activeSearchId && !globalSearch && scope.accountId && exactFolder && snapshot.sync.connected,
  );
}

export function createRefreshMail(workspace: WorkspaceBase, feed: MessageFeed) {
  const { get, set, reporting, reloadFolders, refreshStateSnapshot } = workspace;

  /** Called before the list is loaded, because it also lets passwords be tried again that servers have refused. */
  const retryServers = async () => window.velmora && requireDesktopBridge().retryMailArchive();

  async function refreshMail(): Promise<void> {
    set({ errorText: '' });
    const retried = retryServers();
    feed.refreshForUser();
    if (get().scope.accountId) reloadFolders();
    await reporting(
      (async () => {
        await retried;
        if (followsSavedFolder(workspace) && !get().savedSearchWork) await refreshStateSnapshot();
      })(),
    );
  }

  async function retryMail(): Promise<void> {
    const retried = retryServers();
    feed.retry();
    await reporting(retried);
  }

  return { refreshMail, retryMail };
}
