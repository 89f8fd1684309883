import { errorCode } from '../../shared/user-error.ts';
import { refusalOf } from '../kit/mail-refusal.ts';
import { isPauseOver } from '../kit/waiting/pause-over.ts';
import { ImapFailure } from '../mail/imap/imap-failure.ts';
import type { MailMutationJob } from './mail-mutation.ts';

const FIRST_RETRY_DELAY = 2_000;
const MAX_RETRY_DELAY = 900_000;
const MAX_SERVER_FAULTS = 6;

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

/** `attempts` is the number of earlier failed attempts. */
export function isFinal(error: unknown, attempts = 0): boolean {
  if (terminalErrors.has(errorCode(error)) || isRefusedChange(error)) return true;
  // Many servers report a fault of their own whenever a folder isn't writable, so retries don't help.
  return attempts >= MAX_SERVER_FAULTS && isServerFault(error);
}

function isServerFault(error: unknown): boolean {
  if (error instanceof ImapFailure) return error.serverResponseCode === 'SERVERBUG';
  return error instanceof Error && isServerFault(error.cause);
}

/**
 * Few servers give a code when they refuse a change, and the text may have been replaced. A rejected sign-in doesn't
 * count as a refusal: the change works once the password is right.
 */
function isRefusedChange(error: unknown): boolean {
  return refusalOf(error) === 'request';
}

/** Returns true if the sync service has accepted the change but not carried it out yet. */
function isAccepted(error: unknown): boolean {
  return errorCode(error) === 'MAIL_MUTATION_PENDING';
}

/** Sets the time of the next attempt. Waiting for an accepted change doesn't count as a failed attempt. */
export function postpone(job: MailMutationJob, error: unknown, now: number): void {
  let pause = FIRST_RETRY_DELAY;
  if (!isAccepted(error)) {
    job.attempts = (job.attempts ?? 0) + 1;
    pause = Math.min(MAX_RETRY_DELAY, FIRST_RETRY_DELAY * 2 ** Math.min(15, job.attempts - 1));
  }
  const asked = retryAfter(error);
  job.retryPause = Math.max(pause, asked);
  job.retryAt = now + job.retryPause;
  job.mustWait = asked > 0;
}

export function isDue({ retryAt = 0, retryPause = MAX_RETRY_DELAY }: MailMutationJob, now: number): boolean {
  return isPauseOver(retryAt, retryPause, now);
}

function retryAfter(error: unknown): number {
  const given = (error as { retryAfterMs?: unknown } | undefined)?.retryAfterMs;
  return typeof given === 'number' && Number.isFinite(given) ? given : 0;
}
