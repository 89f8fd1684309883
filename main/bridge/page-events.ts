import type { SnapshotNews } from '../../shared/bridge/desktop-bridge.ts';
import type { PageEvent } from './page-script.ts';

const ARCHIVE_PAUSE = 1_500;

/** Tells the page that something changed; of a burst in the archive it hears once. */
export function createChangeEvents(send: (event: PageEvent, payload?: unknown) => void) {
  let archiveTimer: NodeJS.Timeout | undefined;
  return {
    /** With an account only its mail has changed. */
    accountsChanged: (accountId?: string) => send('mail:accounts-changed', accountId && { accountId }),
    /** The page need not ask for anything. */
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
