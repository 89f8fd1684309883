import { errorCode, UserError } from '../../shared/user-error.ts';

/** The connection was missing, or broke before the server had anything of what it was to get. */
export class UnreachedServer extends UserError {}

/** Of servers that are asked over the web. What may have been done in spite of such a failure has a code of its own. */
const UNREACHED: readonly unknown[] = ['MAIL_CLOUD_UNAVAILABLE', 'GMAIL_API_NETWORK'];

/** Whether the same can simply be tried again when the line is back. */
export function isUnreached(error: unknown): boolean {
  return error instanceof UnreachedServer || UNREACHED.includes(errorCode(error));
}

/** They name a connection that could not be made, whatever it was for. */
const CONNECTING: readonly unknown[] = ['connect', 'getaddrinfo'];
/** How the browser says that nothing was connected. On Windows and macOS it does the asking. */
const NOT_CONNECTED =
  /^net::ERR_(?:INTERNET_DISCONNECTED|NAME_NOT_RESOLVED|(?:PROXY_)?CONNECTION_FAILED|CONNECTION_(?:REFUSED|TIMED_OUT))$/;

/** Whether nothing at all was connected: then nothing can have arrived either. */
export function wasNeverConnected(error: unknown): boolean {
  if (typeof error !== 'object' || error === null) return false;
  const { syscall, errors, cause } = error as { syscall?: unknown; errors?: unknown; cause?: unknown };
  if (CONNECTING.includes(syscall) || errorCode(error) === 'UND_ERR_CONNECT_TIMEOUT') return true;
  if (error instanceof Error && NOT_CONNECTED.test(error.message)) return true;
  // A name with several addresses fails with one failure for each.
  if (Array.isArray(errors) && errors.length > 0) return errors.every(wasNeverConnected);
  return wasNeverConnected(cause);
}
