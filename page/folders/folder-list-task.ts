/*
 * Keeps the folder list of the selected account up to date in the state. It loads at once, again
 * after a few seconds for the counts, and then every minute while the page is visible.
 */
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { inShownOrder } from '../model/known-folders.ts';
import { after, every, MINUTE, oneAtATime, type Task } from '../workspace/task.ts';

/** The local copy may take this long to count new letters. */
const COUNTS_DELAY_MS = 3_000;

export const folderList: Task = {
  // Without a selected account there is no reason to load. Otherwise the reason consists of the
  // values that the loaded list depends on.
  reason({ get }) {
    const { scope, folderReload, reload, snapshot } = get();
    if (!scope.accountId) return undefined;
    const account = snapshot.accounts.find(({ id }) => id === scope.accountId);
    return [scope.accountId, folderReload, reload, account?.cloudConnection?.methodEpoch];
  },
  run({ get, set }, signal) {
    const { accountId = '' } = get().scope;
    // Read at the time of the call. A list that belongs to another account is treated as empty, so
    // its folders never appear under this one.
    const shown = () => {
      const { folderList } = get();
      return folderList?.accountId === accountId ? folderList.folders : [];
    };
    const load = oneAtATime(async () => {
      try {
        const folders = await requireDesktopBridge().listFolders(accountId);
        // The selection may have changed while waiting. A late answer must not replace the list of
        // the newly selected account.
        if (signal.aborted) return;
        const { folderList } = get();
        const current = { accountId, folders: inShownOrder(folders, shown()) };
        // Most answers are unchanged, and a new object would redraw hundreds of folders.
        if (JSON.stringify(current) !== JSON.stringify(folderList)) set({ folderList: current });
      } catch (failure) {
        if (!signal.aborted) {
          // The folders already shown stay in place beside the error. The next successful answer
          // has no `error` field, so it differs from this object and clears the message.
          set({ folderList: { accountId, folders: shown(), error: errorMessage(failure) } });
        }
      }
    });
    load();
    after(COUNTS_DELAY_MS, load, signal);
    every(MINUTE, () => !document.hidden && load(), signal);
  },
};
