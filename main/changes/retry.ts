import { errorCode } from '../../shared/user-error.ts';
import { refusalOf } from '../kit/mail-refusal.ts';
import { isPauseOver } from '../kit/waiting/pause-over.ts';
import type { MailMutationJob } from './mail-mutation.ts';

const FIRST_RETRY_DELAY = 2_000;
const MAX_RETRY_DELAY = 900_000;
/**
 * How long a change holds up the later ones, in pauses, while its server answers everything else. Some servers limit the
 * number of changes for minutes.
 */
const LONGEST_HOLD_UP = 900_000;
/** A mailbox may be full, or a server read-only, for more than a day. Pauses during which the computer slept count once. */
const LONGEST_TRIAL = 3 * 86_400_000;

/** The server's answer is final: a retry would only delay the later changes. */
const terminalErrors: ReadonlySet<string | undefined> = new Set([
  'MAIL_CLOUD_METHOD_CHANGED',
  'MAIL_MUTATION_FAILED',
  'MAIL_MUTATION_INVALID',
  'MAIL_MUTATION_REFERENCE',
  'FOLDER_MISSING',
  'FOLDER_CONFLICT',
  'FOLDER_NOT_EMPTY',
  'NOT_FOUND',
  'STALE_MAILBOX',
  'MOVE_UNSUPPORTED',
  'MOVE_FAILED',
  'FLAG_FAILED',
  'VALIDATION',
  'GMAIL_API',
  'GMAIL_API_BAD_REQUEST',
  'GMAIL_API_FORBIDDEN',
  'GMAIL_API_SCOPE',
]);

/** Returns true if the server would refuse the change again. Few servers give a code for that. */
export function isFinal(error: unknown): boolean {
  const code = errorCode(error);
  return terminalErrors.has(code) || refusalOf(error) === 'request';
}

export type Verdict =
  /** The change is given up, and the user is told. */
  | 'refused'
  /** Only this change fails: the server answers other requests. */
  | 'held up'
  /** There is no connection, or the sign-in fails. The change waits for as long as that takes. */
  | 'unreached';

/**
 * Decides what follows from a failed attempt. `isServed` finds out whether the server answers another request.
 */
export async function judge(
  { heldUpFor = 0 }: MailMutationJob,
  error: unknown,
  isServed: () => Promise<boolean>,
): Promise<Verdict> {
  if (hasMovedSome(error)) return 'held up';
  if (isFinal(error)) return 'refused';
  if (!(await isServed())) return 'unreached';
  // A server that drops the connection at one change will always do so.
  const longest = errorCode(error) === 'NoConnection' ? LONGEST_HOLD_UP : LONGEST_TRIAL;
  return heldUpFor < longest ? 'held up' : 'refused';
}

/** Returns true if the later changes no longer wait for this one. */
export function isLeftBehind({ heldUpFor = 0 }: MailMutationJob): boolean {
  return heldUpFor >= LONGEST_HOLD_UP;
}

/** Returns true if the sync service has accepted the change but not carried it out yet. */
function isAccepted(error: unknown): boolean {
  return errorCode(error) === 'MAIL_MUTATION_PENDING';
}

/** Returns true if the attempt has moved some of the letters. The next one will probably move others. */
function hasMovedSome(error: unknown): boolean {
  return errorCode(error) === 'MOVE_UNFINISHED';
}

/** Sets the time of the next attempt. Waiting for an accepted change doesn't count as a failed attempt. */
export function postpone(job: MailMutationJob, error: unknown, isHeldUp: boolean, now: number): void {
  // A change that gets on counts as a new one.
  if (hasMovedSome(error)) Object.assign(job, { attempts: 0, heldUpFor: 0 });
  let pause = isLeftBehind(job) ? MAX_RETRY_DELAY : FIRST_RETRY_DELAY;
  if (!isAccepted(error)) {
    job.attempts = (job.attempts ?? 0) + 1;
    pause = Math.min(MAX_RETRY_DELAY, FIRST_RETRY_DELAY * 2 ** Math.min(15, job.attempts - 1));
  }
  const asked = retryAfter(error);
  job.retryPause = Math.max(pause, asked);
  job.retryAt = now + job.retryPause;
  job.mustWait = asked > 0 || isHeldUp;
  if (isHeldUp) job.heldUpFor = (job.heldUpFor ?? 0) + job.retryPause;
}

export function isDue({ retryAt = 0, retryPause = MAX_RETRY_DELAY }: MailMutationJob, now: number): boolean {
  return isPauseOver(retryAt, retryPause, now);
}

function retryAfter(error: unknown): number {
  const given = (error as { retryAfterMs?: unknown } | undefined)?.retryAfterMs;
  return typeof given === 'number' && Number.isFinite(given) ? given : 0;
}
