import { offers, requireDesktopBridge } from '../kit/bridge.ts';
import { errorMessage } from '../kit/error-message.ts';
import { every, MINUTE, oneAtATime, type Task } from '../workspace/task.ts';

export const folderList: Task = {
  reason({ get }) {
    const { scope, demo, folderReload, reload, snapshot } = get();
    if (!scope.accountId || demo || !offers('listFolders')) return undefined;
    const account = snapshot.accounts.find(({ id }) => id === scope.accountId);
    return [scope.accountId, folderReload, reload, account?.cloudConnection?.methodEpoch];
  },
  run({ get, set }, signal) {
    const { accountId = '' } = get().scope;
    const load = oneAtATime(async () => {
      try {
        const folders = await requireDesktopBridge().listFolders(accountId);
        if (!signal.aborted) set({ folderList: { accountId, folders } });
      } catch (failure) {
        if (signal.aborted) return;
        const known = get().folderList;
        const folders = known?.accountId === accountId ? known.folders : [];
        set({ folderList: { accountId, folders, error: errorMessage(failure) } });
      }
    });
    load();
    every(MINUTE, () => !document.hidden && load(), signal);
  },
};
