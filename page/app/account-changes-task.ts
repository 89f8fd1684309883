import { requireDesktopBridge } from '../kit/bridge.ts';
import { always, type Task } from '../workspace/task.ts';

/** Accounts also change without the page: by the sync, or because a server refuses a password. */
export const accountChanges: Task = {
  reason: always,
  run({ reporting, refreshStateSnapshot, raiseReload }, signal) {
    const unsubscribe = requireDesktopBridge().onAccountsChanged(
      () => void reporting(refreshStateSnapshot().then(raiseReload)),
    );
    signal.addEventListener('abort', unsubscribe);
  },
};
