import type { WorkspaceBase } from '../../workspace/workspace-base.ts';
import type { MessageFeed } from '../feed/message-feed.ts';

/** Takes back changes that were shown as done before a server refused them. */
export function createRefusedChanges(workspace: WorkspaceBase, feed: MessageFeed) {
  const { get, set } = workspace;

  /** Reloads the list after a refused change and removes the toast that reported its success. */
  function takeBackRefused(): void {
    const { undo, scope, snapshot } = get();
    const { accountId } = snapshot.mailMutations;
    if (accountId === undefined) return;
    if (!undo || undo.actions.some((action) => action.accountId === accountId)) {
      set({ toast: '', undo: undefined });
    }
    feed.restoreAccount(accountId);
    if (scope.accountId === accountId) workspace.reloadFolders();
  }

  /** The refusal may arrive before the page has shown the change as done. */
  function watched<Arguments extends unknown[]>(change: (...input: Arguments) => Promise<void>) {
    return async (...input: Arguments): Promise<void> => {
      const { failed } = get().snapshot.mailMutations;
      await change(...input);
      if (get().snapshot.mailMutations.failed > failed) takeBackRefused();
    };
  }

  return { takeBackRefused, watched };
}
