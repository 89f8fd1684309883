import { isRecord } from '../../../shared/records.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { limitsReading, SERVER_LIMIT } from '../server-limit.ts';

type Details = {
  code?: string | undefined;
  /**
   * Whether the refusal is permanent. Otherwise the connection or the server has a temporary problem, and a retry may help.
   */
  refused?: boolean;
  /** The server's response code, such as "NONEXISTENT". */
  serverResponseCode?: string | undefined;
  mailboxMissing?: boolean;
  authenticationFailed?: boolean;
  isConnectionLimit?: boolean;
};

export class ImapFailure extends Error {
  readonly code: string | undefined;
  readonly refused: boolean;
  readonly serverResponseCode: string | undefined;
  readonly mailboxMissing: boolean;
  readonly authenticationFailed: boolean;
  readonly isConnectionLimit: boolean;

  constructor(message: string, details: Details & { cause?: unknown }) {
    super(message, { cause: details.cause });
    this.name = 'ImapFailure';
    this.code = details.code;
    this.refused = details.refused ?? false;
    this.serverResponseCode = details.serverResponseCode;
    this.mailboxMissing = details.mailboxMissing ?? false;
    this.authenticationFailed = details.authenticationFailed ?? false;
    this.isConnectionLimit = details.isConnectionLimit ?? false;
  }
}

export const connectionLost = () =>
  new ImapFailure('Соединение с почтовым сервером прервано.', { code: 'NoConnection' });

/**
 * Whether the sign-in may have failed only because of too many connections or sign-ins, so that an existing connection
 * still works. Some servers give no code for this, or just close the connection.
 */
export function isConnectionLimit(error: unknown): boolean {
  if (!(error instanceof ImapFailure)) return false;
  return error.isConnectionLimit || error.code === 'NoConnection' || error.code === SERVER_LIMIT;
}

/**
 * Whether the folder was replaced by another one. Dovecot refuses such a folder on a connection that had the old one open.
 */
export function isFolderReplaced(error: unknown): boolean {
  const refusal: LibraryFailure = error instanceof ImapFailure && isRecord(error.cause) ? error.cause : {};
  return /deleted under us/i.test(refusal.responseText ?? '');
}

export function isServerRefusal(error: unknown): error is ImapFailure {
  return error instanceof ImapFailure && error.refused;
}

/** Maps the library's error codes to the system's, which the rest of the program uses. */
const KNOWN_CODES: Record<string, string> = {
  CONNECT_TIMEOUT: 'ETIMEDOUT',
  GREETING_TIMEOUT: 'ETIMEDOUT',
  UPGRADE_TIMEOUT: 'ETIMEDOUT',
  ETIMEOUT: 'ETIMEDOUT',
  EConnectionClosed: 'NoConnection',
  StateLogout: 'NoConnection',
  ClosedAfterConnectText: 'NoConnection',
  ClosedAfterConnectTLS: 'NoConnection',
  LiteralTooLarge: 'TOO_LARGE',
  ResponseTooLarge: 'TOO_LARGE',
};

/**
 * Response codes for problems of the server: the password or the command may be right. EXPUNGEISSUED means that
 * another program has just removed one of the messages; the others can still be changed.
 */
const SERVER_TROUBLE = new Set(['UNAVAILABLE', 'INUSE', 'SERVERBUG', 'EXPUNGEISSUED']);

/** Only this text distinguishes the failure from a wrong password. */
const TOO_MANY_CONNECTIONS = /(?:too many|maximum).*(?:connections|sessions)/i;

type LibraryFailure = Partial<
  Record<'responseStatus' | 'responseText' | 'serverResponseCode', string> &
    Record<'mailboxMissing' | 'authenticationFailed', boolean>
>;

/** Converts the IMAP library's errors. No other code reads them. */
export function imapFailure(error: unknown): ImapFailure {
  if (error instanceof ImapFailure) return error;
  const failure: LibraryFailure = typeof error === 'object' && error !== null ? error : {};
  const { responseStatus, responseText = '', serverResponseCode, mailboxMissing = false } = failure;
  const libraryCode = errorCode(error);
  // A limit on connections is temporary. Limits on folders or flags are not.
  const isConnectionLimit =
    failure.authenticationFailed === true &&
    (serverResponseCode === 'LIMIT' || TOO_MANY_CONNECTIONS.test(responseText));
  const isLimited = limitsReading(responseText);
  const inTrouble =
    libraryCode === 'ETHROTTLE' ||
    SERVER_TROUBLE.has(serverResponseCode ?? '') ||
    isConnectionLimit ||
    isLimited;
  // The library itself refuses letters above the server's announced size limit.
  const isTooLong = serverResponseCode === 'APPENDLIMIT';
  const refused = (responseStatus === 'NO' || responseStatus === 'BAD' || isTooLong) && !inTrouble;
  // Exchange accepts a wrong sign-in and then refuses every command with this text.
  const neverConnected = /authenticated but not connected/i.test(responseText);
  const authenticationFailed = (failure.authenticationFailed === true || neverConnected) && !inTrouble;
  const code = isLimited ? SERVER_LIMIT : libraryCode && (KNOWN_CODES[libraryCode] ?? libraryCode);
  const text = isLimited
    ? 'Почтовый сервер временно ограничил доступ: слишком много запросов за день. Пароль менять не нужно.'
    : inTrouble
      ? 'Почтовый сервер временно недоступен. Повторите позже.'
      : undefined;
  return new ImapFailure(text ?? failureText(code, refused, authenticationFailed), {
    code,
    refused,
    serverResponseCode,
    mailboxMissing,
    authenticationFailed,
    isConnectionLimit,
    cause: error,
  });
}

function failureText(code: string | undefined, refused: boolean, authenticationFailed: boolean): string {
  if (code === 'TOO_LARGE') return 'Письмо превышает лимит 30 МБ';
  if (code === 'ResponseProcessingFailed') return 'Ответ почтового сервера слишком длинный. Повторите позже.';
  if (authenticationFailed) return 'Почтовый сервер отклонил вход.';
  if (refused) return 'Почтовый сервер отклонил операцию. Обновите список писем и повторите.';
  return 'Не удалось подключиться к почтовому серверу. Проверьте сеть и настройки.';
}

export async function mapped<Result>(operation: Promise<Result>): Promise<Result> {
  try {
    return await operation;
  } catch (error) {
    throw imapFailure(error);
  }
}

/** If the server has already said goodbye, the library returns nothing instead of failing. */
export async function confirmed<Result>(operation: Promise<Result>): Promise<Exclude<Result, false>> {
  const answer = await mapped(operation);
  if (!answer) throw connectionLost();
  return answer as Exclude<Result, false>;
}
