import type { PageEvent } from './page-script.ts';

const ARCHIVE_PAUSE = 1_500;

/** Tells the page that something changed; of a burst in the archive it hears once. */
export function createChangeEvents(send: (event: PageEvent) => void) {
  let archiveTimer: NodeJS.Timeout | undefined;
  return {
    accountsChanged: () => send('mail:accounts-changed'),
    archiveChanged() {
      archiveTimer ??= setTimeout(() => {
        archiveTimer = undefined;
        send('mail:archive-changed');
      }, ARCHIVE_PAUSE).unref();
    },
    stop: () => clearTimeout(archiveTimer),
  };
}
