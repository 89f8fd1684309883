import type { WorkspaceBase } from '../workspace/workspace-base.ts';
import type { MessageFeed } from './feed/message-feed.ts';

/** What was shown as done before a server refused it. */
export function createRefusedChanges(workspace: WorkspaceBase, feed: MessageFeed) {
  const { get, set } = workspace;

  /** Shows the latest refused change as not done, and claims its success no longer. */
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

  /** The refusal may come before the page hears that the change was queued, and shows it. */
  function watched<Arguments extends unknown[]>(change: (...input: Arguments) => Promise<void>) {
    return async (...input: Arguments): Promise<void> => {
      const { failed } = get().snapshot.mailMutations;
      await change(...input);
      if (get().snapshot.mailMutations.failed > failed) takeBackRefused();
    };
  }

  return { takeBackRefused, watched };
}
