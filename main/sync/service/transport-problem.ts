import { errorCode, UserError } from '../../../shared/user-error.ts';

type TransportProblem = { text: string; canRetry: boolean };

const UNREACHABLE =
  'Не удалось подключиться к серверу синхронизации. Проверьте интернет-соединение и повторите попытку.';
const CERTIFICATE =
  /^(?:(?:ERR_|ERR_TLS_)?CERT_|UNABLE_TO_|DEPTH_ZERO_SELF_SIGNED|SELF_SIGNED_CERT|ERROR_IN_CERT|CRL_|INVALID_(?:CA|PURPOSE)$|PATH_LENGTH_EXCEEDED|HOSTNAME_MISMATCH)/;
const TIMEOUT = /TIMEOUT|TIMED_?OUT/;
const INTERRUPTED =
  /^(?:ECONNRESET|ENETRESET|EPIPE|UND_ERR_SOCKET|ERR_(?:CONNECTION_(?:RESET|CLOSED|ABORTED)|EMPTY_RESPONSE|NETWORK_CHANGED|SOCKET_NOT_CONNECTED|NETWORK_IO_SUSPENDED))$/;
const UNREACHED =
  /^(?:E(?:NOTFOUND|AI_\w+|CONNREFUSED|CONNABORTED|HOSTUNREACH|NETUNREACH|NETDOWN|HOSTDOWN|ADDRNOTAVAIL)|UND_ERR_\w+|ERR_(?!INVALID_)\w+)$/;

export function connectionFailure(cause: unknown, words?: string): UserError {
  if (cause instanceof UserError) return cause;
  const text = words ?? transportProblem(cause)?.text ?? UNREACHABLE;
  return new UserError(text, { code: 'SYNC_NETWORK', cause });
}

export function transportProblem(failure: unknown): TransportProblem | undefined {
  const failures = allCauses(failure);
  const codes = failures.flatMap(codesOf);
  const names = failures.map((error) => (error instanceof Error ? error.name : ''));
  const isGeneric = failures.some((error) => error instanceof TypeError) || names.includes('AbortError');
  if (codes.some((code) => CERTIFICATE.test(code))) {
    return { text: 'Не удалось проверить сертификат сервера синхронизации.', canRetry: false };
  }
  if (names.includes('TimeoutError') || codes.some((code) => TIMEOUT.test(code))) {
    return { text: 'Сервер синхронизации не ответил вовремя. Повторите попытку.', canRetry: true };
  }
  if (codes.some((code) => INTERRUPTED.test(code))) return { text: UNREACHABLE, canRetry: true };
  const isUnreached = isGeneric || codes.some((code) => UNREACHED.test(code));
  return isUnreached ? { text: UNREACHABLE, canRetry: false } : undefined;
}

function allCauses(failure: unknown): unknown[] {
  const found: unknown[] = [];
  const open = [failure];
  while (open.length > 0 && found.length < 20) {
    const error = open.shift();
    if (typeof error !== 'object' || error === null || found.includes(error)) continue;
    found.push(error);
    if ('cause' in error) open.push(error.cause);
    if ('errors' in error && Array.isArray(error.errors)) open.push(...error.errors);
  }
  return found;
}

/** Some HTTP clients give the code only in the text, for example "net::ERR_CONNECTION_RESET". */
function codesOf(error: unknown): string[] {
  const [, named] = /^net::(\w+)/.exec(error instanceof Error ? error.message : '') ?? [];
  return [errorCode(error), named].filter((code) => code !== undefined);
}
