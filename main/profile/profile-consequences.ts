/*
 * Compares the document before and after a change and returns the steps for the caller to run.
 * Accounts and session are compared at once, but the attachments of drafts only when their step
 * runs. Both documents must therefore stay unchanged until the steps are done.
 */
import { isDeepStrictEqual } from 'node:util';
import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { withoutAccountGrant } from '../accounts/mail-account.ts';
import { profileDrafts } from '../sync/sync-profiles.ts';
import type { ProfileDocument } from './profile-document.ts';

/** What follows from a stored change. Each may be absent, and none may fail the change. */
export type ProfileConsequences = {
  /** The downloaders of the local archive. */
  archiveSync?: {
    wake(accountId: string): void;
    connectionChanged(accountId: string, managedGmail: boolean): void;
  };
  draftAttachments?: {
    /** Deletes every file that these drafts do not mention. */
    prune(drafts: unknown[]): Promise<void>;
    remove(ids: Iterable<string>): Promise<void>;
    referencedIds(drafts: unknown[]): ReadonlySet<string>;
  };
  accountsChanged?(): void;
  /** For the settings that other devices share. */
  localChanged?(before: ProfileDocument, after: ProfileDocument): void;
};

/** The steps that follow a change, in their order. */
export function consequencesOf(
  before: ProfileDocument,
  after: ProfileDocument,
  { archiveSync, draftAttachments, accountsChanged, localChanged }: ProfileConsequences,
): (() => void | Promise<void>)[] {
  const accountsDiffer = !isDeepStrictEqual(before.accounts, after.accounts);
  // Signing in or out differs too, because the members are then undefined on one side.
  const sessionDiffers =
    before.sync?.token !== after.sync?.token || before.sync?.userId !== after.sync?.userId;
  return [
    ...(archiveSync && (accountsDiffer || sessionDiffers)
      ? archiveNotices(before.accounts, after.accounts, sessionDiffers, archiveSync)
      : []),
    async () => {
      if (!draftAttachments) return;
      const kept = draftAttachments.referencedIds(profileDrafts(after));
      // Compared over all drafts together, so a file that moved to another draft is kept. With a
      // and b mentioned before, and b and c after, only a is removed.
      const unused = [...draftAttachments.referencedIds(profileDrafts(before))].filter((id) => !kept.has(id));
      if (unused.length > 0) await draftAttachments.remove(unused);
    },
    () => {
      if (accountsDiffer) accountsChanged?.();
    },
    () => localChanged?.(before, after),
  ];
}

function archiveNotices(
  before: readonly MailAccount[],
  after: readonly MailAccount[],
  sessionDiffers: boolean,
  archiveSync: NonNullable<ProfileConsequences['archiveSync']>,
): (() => void)[] {
  const previous = new Map(before.map((account) => [account.id, account]));
  const kept = new Set(after.map((account) => account.id));
  const notices = after.map((account) => () => {
    const old = previous.get(account.id);
    const connection = account.cloudConnection;
    // A new account has no `old`, so having a connection counts as reconnected. If its connection
    // is undefined as well, the two are equal and the account is only woken below.
    const reconnected = !isDeepStrictEqual(old?.cloudConnection, connection);
    // Another session matters only to accounts with a connection. The rest are judged by their own
    // settings.
    if (reconnected || (sessionDiffers && connection)) {
      // True if the account was managed Gmail on either side of the change, so switching away from
      // it is reported as well.
      archiveSync.connectionChanged(
        account.id,
        [account, old].some((known) => known && isManagedGmail(known)),
      );
    } else if (!old || !isDeepStrictEqual(withoutAccountGrant(old), withoutAccountGrant(account))) {
      // A refreshed token is no reason to start a download again.
      archiveSync.wake(account.id);
    }
  });
  // Removed accounts are missing from `after` and get no notice above, so their kind is taken from
  // the old state.
  const removals = before
    .filter((account) => !kept.has(account.id))
    .map((account) => () => archiveSync.connectionChanged(account.id, isManagedGmail(account)));
  return [...notices, ...removals];
}
