import type { MailAccount } from '../../shared/accounts/account.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { nextJobs } from './job-order.ts';
import type { MailMutationJob } from './mail-mutation.ts';
import { expiryOf, jobsOf, pendingJobs, pruneJobs } from './queued-jobs.ts';
import { isDue } from './retry.ts';

const MAX_ACTIVE_MAILBOXES = 4;
const PAUSE_AFTER_JOB = 250;
const PAUSE_AFTER_FAILED_PASS = 5_000;
/** Timers stop while the computer sleeps, ignore changes of its clock and can't run for a month. */
const LONGEST_SLEEP = 60_000;

type Dependencies = ProfileStore & {
  /** Carries out the job and records the result. Fails only if the result couldn't be stored. */
  run: (account: MailAccount, job: MailMutationJob) => Promise<void>;
};

/** Runs jobs of up to four mailboxes at a time, each mailbox's in the order of `nextJobs`. */
export function createJobRunner({ load, mutate, run }: Dependencies) {
  const running = new Map<string, Promise<void>>();
  const endedAt = new Map<string, number>();
  const retryNow = new Set<string>();
  let timer: { fires: number; handle: NodeJS.Timeout } | undefined;
  let pass: Promise<void> | undefined;
  let wanted = false;
  let stopped = false;

  /** Starts the next jobs now or after `delay` milliseconds. */
  function wake(delay = 0): void {
    if (stopped) return;
    if (delay > 0) {
      schedule(delay);
      return;
    }
    if (pass) {
      wanted = true;
      return;
    }
    cancelTimer();
    pass = startReadyJobs()
      .catch(() => wake(PAUSE_AFTER_FAILED_PASS))
      .then(() => {
        pass = undefined;
        if (!wanted) return;
        wanted = false;
        wake();
      });
  }

  function schedule(delay: number): void {
    const sleep = Math.min(delay, LONGEST_SLEEP);
    const fires = performance.now() + sleep;
    if (stopped || (timer && timer.fires <= fires)) return;
    cancelTimer();
    const handle = setTimeout(() => {
      timer = undefined;
      wake();
    }, sleep);
    handle.unref();
    timer = { fires, handle };
  }

  function cancelTimer(): void {
    clearTimeout(timer?.handle);
    timer = undefined;
  }

  async function startReadyJobs(): Promise<void> {
    const profile = await load();
    if (stopped) return;
    await dropExpiredJobs(profile);
    const now = Date.now();
    for (const account of pendingJobs(profile).accounts) {
      if (running.size >= MAX_ACTIVE_MAILBOXES) return;
      if (running.has(account.id)) continue;
      const next = nextJobs(jobsOf(profile, account));
      const job = next.find((job) => isDue(job, now) || (retryNow.has(account.id) && !job.mustWait));
      if (job) start(account, job);
      else for (const { retryAt = now } of next) schedule(retryAt - now);
    }
  }

  function start(account: MailAccount, job: MailMutationJob): void {
    retryNow.delete(account.id);
    const ended = (pause: number) => {
      running.delete(account.id);
      endedAt.set(account.id, performance.now());
      wake(pause);
    };
    const work = run(account, job).then(
      () => ended(PAUSE_AFTER_JOB),
      () => ended(PAUSE_AFTER_FAILED_PASS),
    );
    running.set(account.id, work);
  }

  /** Removes expired jobs after the last has expired. Other writes of the queue remove them too. */
  async function dropExpiredJobs(profile: ProfileDocument): Promise<void> {
    const jobs = profile.mailMutations ?? [];
    const now = Date.now();
    const lastExpiry = jobs.reduce((latest, job) => Math.max(latest, expiryOf(job, now) ?? 0), 0);
    if (lastExpiry > now) {
      schedule(lastExpiry - now);
      return;
    }
    if (pruneJobs(profile, now).length === jobs.length) return;
    await mutate((profile) => {
      profile.mailMutations = pruneJobs(profile, now);
    });
  }

  return {
    wake,
    /** Returns true if a change was running at any time since `start`, by `performance.now()`. */
    hasRunSince: ({ id }: MailAccount, start: number): boolean =>
      running.has(id) || (endedAt.get(id) ?? -Infinity) >= start,
    /** Called when the server can be reached: a change waiting for it is retried now. */
    retry(accountId: string): void {
      retryNow.add(accountId);
      wake();
    },
    async stop(): Promise<void> {
      stopped = true;
      cancelTimer();
      await pass;
      await Promise.all(running.values());
    },
  };
}
