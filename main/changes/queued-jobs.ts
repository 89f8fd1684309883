import type { MailAccount } from '../../shared/accounts/account.ts';
import { mailboxBinding, sameBinding } from '../accounts/mailbox-identity.ts';
import { isPauseOver } from '../kit/waiting/pause-over.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { MailMutationJob } from './mail-mutation.ts';
import { isProvisional } from './numbering.ts';

/** Listings apply a completed job this long, because a page may have been read before it or be cached. */
const PROJECTION_TTL = 120_000;

export function isPending(job: MailMutationJob): boolean {
  return job.appliedAt === undefined;
}

/** Returns when listings stop applying a completed job; undefined if it is pending or has expired. */
export function expiryOf({ appliedAt }: MailMutationJob, now: number): number | undefined {
  if (appliedAt === undefined) return undefined;
  const expiry = appliedAt + PROJECTION_TTL;
  // Ignore small corrections of the clock. After a larger one the job must not hide changes made elsewhere.
  return isPauseOver(expiry, 2 * PROJECTION_TTL, now) ? undefined : expiry;
}

function isShown(job: MailMutationJob, now: number): boolean {
  return isPending(job) || expiryOf(job, now) !== undefined;
}

/** Returns all jobs of the account's current mailbox, oldest first. */
export function jobsOf(profile: ProfileDocument, account: MailAccount): MailMutationJob[] {
  const binding = mailboxBinding(account);
  return (profile.mailMutations ?? []).filter((job) => sameBinding(job, binding));
}

export function shownJobs(profile: ProfileDocument, account: MailAccount, now: number): MailMutationJob[] {
  return jobsOf(profile, account).filter((job) => isShown(job, now));
}

/** Returns the number of pending jobs and the accounts that have any, beginning with the oldest job's. */
export function pendingJobs(profile: ProfileDocument) {
  const accountOf = accountFinder(profile);
  const accounts = new Set<MailAccount>();
  let count = 0;
  for (const job of profile.mailMutations ?? []) {
    const account = isPending(job) ? accountOf(job) : undefined;
    if (!account) continue;
    count += 1;
    accounts.add(account);
  }
  return { count, accounts: [...accounts] };
}

/**
 * Returns the jobs to keep: those that listings still apply, and completed moves that a pending job needs to find its
 * messages. Jobs of removed mailboxes are dropped.
 */
export function pruneJobs(profile: ProfileDocument, now: number): MailMutationJob[] {
  const jobs = profile.mailMutations ?? [];
  const accountOf = accountFinder(profile);
  const needed = neededPlaces(jobs);
  return jobs.filter((job) => {
    if (!accountOf(job)) return false;
    return isShown(job, now) || isNeeded(job, needed);
  });
}

/** Returns the provisional UIDs that pending jobs refer to. */
export function neededPlaces(jobs: readonly MailMutationJob[]): Set<number> {
  const needed = new Set<number>();
  for (const job of jobs) {
    if (!isPending(job)) continue;
    for (const { source } of job.messages ?? []) {
      if (isProvisional(source)) needed.add(source.uid);
    }
  }
  return needed;
}

export function isNeeded(job: MailMutationJob, needed: ReadonlySet<number>): boolean {
  if (needed.size === 0) return false;
  const targets = (job.messages ?? []).map(({ target }) => target);
  return targets.some((target) => target && isProvisional(target) && needed.has(target.uid));
}

function accountFinder({ accounts }: ProfileDocument) {
  const mailboxes = new Map(
    accounts.map((account) => [account.id, { account, binding: mailboxBinding(account) }]),
  );
  return (job: MailMutationJob) => {
    const mailbox = mailboxes.get(job.accountId);
    return mailbox && sameBinding(job, mailbox.binding) ? mailbox.account : undefined;
  };
}
