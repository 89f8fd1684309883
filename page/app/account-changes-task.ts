import type { MailMutationStatus } from '../../shared/bridge/state-snapshot.ts';
import { requireDesktopBridge } from '../kit/bridge.ts';
import { always, type Task } from '../workspace/task.ts';

/** Accounts also change without the page: by the sync, by new mail, or because a server refuses a password. */
export const accountChanges: Task = {
  reason: always,
  run(
    { get, set, patchSnapshot, reporting, refreshStateSnapshot, raiseReload, reloadFolders, messages },
    signal,
  ) {
    const { feed } = messages;
    const reloadFoldersOf = (accountId: string) => get().scope.accountId === accountId && reloadFolders();

    async function askAgain(accountId: string | undefined): Promise<void> {
      await refreshStateSnapshot();
      if (accountId === undefined) {
        raiseReload();
        return;
      }
      feed.refreshAccount(accountId);
      reloadFoldersOf(accountId);
    }

    /** What was queued is on the screen already. Only what the server refuses or moves is asked for. */
    function followQueue(mailMutations: MailMutationStatus): void {
      const { failed } = get().snapshot.mailMutations;
      patchSnapshot({ mailMutations });
      const { accountId, waitingAccounts } = mailMutations;
      if (accountId !== undefined && mailMutations.failed > failed) {
        // What was told as done a moment ago may be what the server has refused.
        const { undo } = get();
        if (!undo || undo.actions.some((action) => action.accountId === accountId)) {
          set({ toast: '', undo: undefined });
        }
        feed.restoreAccount(accountId);
        reloadFoldersOf(accountId);
      } else feed.findMoved(waitingAccounts);
    }

    const unsubscribe = requireDesktopBridge().onAccountsChanged(({ accountId, mailMutations } = {}) => {
      if (mailMutations) followQueue(mailMutations);
      else void reporting(askAgain(accountId));
    });
    signal.addEventListener('abort', unsubscribe);
  },
};
