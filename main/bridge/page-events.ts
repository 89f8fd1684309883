import type { MailMutationStatus } from '../../shared/bridge/state-snapshot.ts';
import type { PageEvent } from './page-script.ts';

const ARCHIVE_PAUSE = 1_500;

/** Tells the page that something changed; of a burst in the archive it hears once. */
export function createChangeEvents(send: (event: PageEvent, payload?: unknown) => void) {
  let archiveTimer: NodeJS.Timeout | undefined;
  return {
    /** With an account only its mail has changed. */
    accountsChanged: (accountId?: string) => send('mail:accounts-changed', accountId && { accountId }),
    /** The page knows what it has queued itself: it need not ask for anything. */
    mailMutationsChanged: (mailMutations: MailMutationStatus) =>
      send('mail:accounts-changed', { mailMutations }),
    archiveChanged() {
      archiveTimer ??= setTimeout(() => {
        archiveTimer = undefined;
        send('mail:archive-changed');
      }, ARCHIVE_PAUSE).unref();
    },
    stop: () => clearTimeout(archiveTimer),
  };
}
