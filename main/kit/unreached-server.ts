import { errorCode, UserError } from '../../shared/user-error.ts';

/** The connection failed before the server received the request. */
export class UnreachedServer extends UserError {}

/** Codes of web requests that never reached the service. A request that may have been carried out has another code. */
const UNREACHED: readonly unknown[] = ['MAIL_CLOUD_UNAVAILABLE', 'GMAIL_API_NETWORK'];

/** Whether the same request can be repeated safely when the network is back. */
export function isUnreached(error: unknown): boolean {
  return error instanceof UnreachedServer || UNREACHED.includes(errorCode(error));
}

/** System calls that only open a connection, whatever it is for. */
const CONNECTING: readonly unknown[] = ['connect', 'getaddrinfo'];
/** Chromium's codes for a connection that was never made. On Windows and macOS it makes the web requests. */
const NOT_CONNECTED =
  /^net::ERR_(?:INTERNET_DISCONNECTED|NAME_NOT_RESOLVED|(?:PROXY_)?CONNECTION_FAILED|CONNECTION_(?:REFUSED|TIMED_OUT))$/;

/** Whether no connection was made at all, so that no data can have arrived. */
export function wasNeverConnected(error: unknown): boolean {
  if (typeof error !== 'object' || error === null) return false;
  const { syscall, errors, cause } = error as { syscall?: unknown; errors?: unknown; cause?: unknown };
  if (CONNECTING.includes(syscall) || errorCode(error) === 'UND_ERR_CONNECT_TIMEOUT') return true;
  if (error instanceof Error && NOT_CONNECTED.test(error.message)) return true;
  // For a name with several addresses, the error lists one failure per address.
  if (Array.isArray(errors) && errors.length > 0) return errors.every(wasNeverConnected);
  return wasNeverConnected(cause);
}
