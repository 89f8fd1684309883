import type { MailMutationStatus } from '../../shared/bridge/state-snapshot.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { always, type Task } from '../workspace/task.ts';

/** Accounts also change without the page: through sync, new mail, or a server that refuses a password. */
export const accountChanges: Task = {
  reason: always,
  run({ get, patchSnapshot, reporting, refreshStateSnapshot, raiseReload, reloadFolders, messages }, signal) {
    const { feed } = messages;
    async function askAgain(accountId: string | undefined): Promise<void> {
      await refreshStateSnapshot();
      if (accountId === undefined) {
        raiseReload();
        return;
      }
      feed.refreshAccount(accountId);
      if (get().scope.accountId === accountId) reloadFolders();
    }

    /** Queued changes are on the screen already. Only letters that the server refused or moved are asked for again. */
    function followQueue(mailMutations: MailMutationStatus): void {
      const { failed } = get().snapshot.mailMutations;
      patchSnapshot({ mailMutations });
      if (mailMutations.failed > failed) messages.takeBackRefused();
      else feed.findMoved(mailMutations.waitingAccounts);
    }

    const unsubscribe = requireDesktopBridge().onAccountsChanged(
      ({ accountId, mailMutations, sync } = {}) => {
        if (mailMutations) followQueue(mailMutations);
        else if (sync) patchSnapshot({ sync });
        else void reporting(askAgain(accountId));
      },
    );
    signal.addEventListener('abort', unsubscribe);
  },
};
