import type { SnapshotNews } from '../../shared/bridge/desktop-bridge.ts';
import type { PageEvent } from './page-script.ts';

const ARCHIVE_PAUSE = 1_500;

/** Sends the page events about changes. Archive changes in quick succession are combined into one event. */
export function createChangeEvents(send: (event: PageEvent, payload?: unknown) => void) {
  let archiveTimer: NodeJS.Timeout | undefined;
  return {
    /** With `accountId`, only this account's mail has changed. */
    accountsChanged: (accountId?: string) => send('mail:accounts-changed', accountId && { accountId }),
    /** Includes the news itself, so that the page needn't request it. */
    snapshotChanged: (news: SnapshotNews) => send('mail:accounts-changed', news),
    archiveChanged() {
      archiveTimer ??= setTimeout(() => {
        archiveTimer = undefined;
        send('mail:archive-changed');
      }, ARCHIVE_PAUSE).unref();
    },
    stop: () => clearTimeout(archiveTimer),
  };
}
