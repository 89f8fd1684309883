import { requireDesktopBridge } from '../kit/bridge.ts';
import { always, type Task } from '../workspace/task.ts';

/** Accounts also change without the page: by the sync, or because a server refuses a password. */
export const accountChanges: Task = {
  reason: always,
  run({ get, reporting, refreshStateSnapshot, raiseReload, reloadFolders, messages }, signal) {
    const unsubscribe = requireDesktopBridge().onAccountsChanged((accountId) => {
      const { failed } = get().snapshot.mailMutations;
      const reload = () => {
        const { mailMutations } = get().snapshot;
        const refused = mailMutations.failed > failed ? mailMutations.accountId : undefined;
        if (refused !== undefined) messages.feed.restoreAccount(refused);
        if (accountId === undefined) return raiseReload();
        if (refused !== accountId) messages.feed.refreshAccount(accountId);
        if (get().scope.accountId === accountId) reloadFolders();
      };
      void reporting(refreshStateSnapshot().then(reload));
    });
    signal.addEventListener('abort', unsubscribe);
  },
};
