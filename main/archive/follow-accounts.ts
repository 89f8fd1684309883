import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { withoutAccountGrant } from '../accounts/mail-account.ts';
import { sameJson } from '../kit/input/json-document.ts';
import { runEach } from '../kit/waiting/run-each.ts';
import type { ProfileFollower } from '../profile/profile-store.ts';
import type { LocalArchive } from './local-archive.ts';

type ArchiveSync = Pick<LocalArchive['sync'], 'wake' | 'connectionChanged' | 'pauseChanged'>;

/** Informs the downloaders about changed servers and connections, removed accounts and the pause. */
export function followAccounts(archiveSync: ArchiveSync): ProfileFollower {
  return (before, after) => {
    const sessionDiffers =
      before.sync?.token !== after.sync?.token || before.sync?.userId !== after.sync?.userId;
    const accountsDiffer = sessionDiffers || !sameJson(before.accounts, after.accounts);
    const isPaused = after.mailArchivePaused === true;
    return runEach([
      ...(isPaused === (before.mailArchivePaused === true) ? [] : [() => archiveSync.pauseChanged(isPaused)]),
      ...(accountsDiffer ? archiveNotices(before.accounts, after.accounts, sessionDiffers, archiveSync) : []),
    ]);
  };
}

function archiveNotices(
  before: readonly MailAccount[],
  after: readonly MailAccount[],
  sessionDiffers: boolean,
  archiveSync: ArchiveSync,
): (() => void)[] {
  const previous = new Map(before.map((account) => [account.id, account]));
  const kept = new Set(after.map((account) => account.id));
  const notices = after.map((account) => () => {
    const old = previous.get(account.id);
    const connection = account.cloudConnection;
    const reconnected = !sameJson(old?.cloudConnection, connection);
    if (reconnected || (sessionDiffers && connection)) {
      archiveSync.connectionChanged(
        account.id,
        [account, old].some((known) => known && isManagedGmail(known)),
      );
    } else if (!old || !sameJson(withoutAccountGrant(old), withoutAccountGrant(account))) {
      // A refreshed token alone doesn't restart a download.
      archiveSync.wake(account.id);
    }
  });
  const removals = before
    .filter((account) => !kept.has(account.id))
    .map((account) => () => archiveSync.connectionChanged(account.id, isManagedGmail(account)));
  return [...notices, ...removals];
}
