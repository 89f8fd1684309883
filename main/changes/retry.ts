import { errorCode } from '../../shared/user-error.ts';
import { isPauseOver } from '../kit/pause-over.ts';
import { ImapFailure } from '../mail/imap/imap-failure.ts';
import type { MailMutationJob } from './mail-mutation.ts';

const FIRST_RETRY_DELAY = 2_000;
const MAX_RETRY_DELAY = 900_000;
const MAX_SERVER_FAULTS = 6;

/** The server has answered for good: trying again would only hold up the changes behind. */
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

/** `attempts` have failed before this one. */
export function isFinal(error: unknown, attempts = 0): boolean {
  if (terminalErrors.has(errorCode(error)) || isRefusedChange(error)) return true;
  // Many servers call it a fault of their own when a folder can't be written to, and will say so for ever.
  return attempts >= MAX_SERVER_FAULTS && isServerFault(error);
}

function isServerFault(error: unknown): boolean {
  if (error instanceof ImapFailure) return error.serverResponseCode === 'SERVERBUG';
  return error instanceof Error && isServerFault(error.cause);
}

/**
 * Few servers give a code for their refusal, and whoever reported it may have put it in other words. A refused sign-in
 * says nothing about the change: it goes on with the right password.
 */
function isRefusedChange(error: unknown): boolean {
  if (error instanceof ImapFailure) return error.refused && !error.authenticationFailed;
  return error instanceof Error && isRefusedChange(error.cause);
}

/** Accepted by the sync service, which has yet to carry it out. */
function isAccepted(error: unknown): boolean {
  return errorCode(error) === 'MAIL_MUTATION_PENDING';
}

/** Notes when the job is tried again. Asking after an accepted change is no failed attempt. */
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
