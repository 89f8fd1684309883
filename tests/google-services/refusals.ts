import { type Play, refused } from '../stand-ins/plays.ts';

const STATUS_NAMES: Record<number, string> = {
  400: 'INVALID_ARGUMENT',
  401: 'UNAUTHENTICATED',
  403: 'PERMISSION_DENIED',
  404: 'NOT_FOUND',
  409: 'ABORTED',
  429: 'RESOURCE_EXHAUSTED',
};

/** An error that Google returns instead of carrying out the request. */
export class GoogleRefusal extends Error {
  readonly status: number;
  readonly reason: string;
  constructor(status: number, reason: string, message = reason) {
    super(message);
    this.status = status;
    this.reason = reason;
  }
}

/** Older reasons ("rateLimitExceeded") and newer ones ("RATE_LIMIT_EXCEEDED") are in different places of the reply. */
export function errorBody(status: number, reason: string, message = reason) {
  const isNew = /^[A-Z_]+$/.test(reason);
  const domain = /limit|quota/i.test(reason) ? 'usageLimits' : 'global';
  const info = { '@type': 'type.googleapis.com/google.rpc.ErrorInfo', reason, domain: 'googleapis.com' };
  const detail = isNew ? { details: [info] } : { errors: [{ domain, reason, message }] };
  return { error: { code: status, message, status: STATUS_NAMES[status] ?? 'UNKNOWN', ...detail } };
}

/** Refuses the request with this reason, without carrying it out. */
export function refusedFor(reason: string, status = 403, headers: Record<string, string> = {}): Play {
  return refused(status, errorBody(status, reason), headers);
}
