import { isRecord } from '../../../shared/records.ts';
import { errorCode } from '../../../shared/user-error.ts';
import {
  type ImapAnswer,
  imapRefusal,
  isDailyLimit,
  type Refusal,
  SERVER_LIMIT,
} from '../../kit/mail-refusal.ts';

type Details = {
  code?: string | undefined;
  /** Undefined if the connection failed. */
  refusal?: Refusal | undefined;
  /** The server's response code, such as "NONEXISTENT". */
  serverResponseCode?: string | undefined;
  mailboxMissing?: boolean;
};

export class ImapFailure extends Error {
  readonly code: string | undefined;
  readonly refusal: Refusal | undefined;
  readonly serverResponseCode: string | undefined;
  readonly mailboxMissing: boolean;

  constructor(message: string, details: Details & { cause?: unknown }) {
    super(message, { cause: details.cause });
    this.name = 'ImapFailure';
    this.code = details.code;
    this.refusal = details.refusal;
    this.serverResponseCode = details.serverResponseCode;
    this.mailboxMissing = details.mailboxMissing ?? false;
  }
}

export const connectionLost = () =>
  new ImapFailure('Соединение с почтовым сервером прервано.', { code: 'NoConnection' });

/**
 * Whether the folder was replaced by another one. Dovecot refuses such a folder on a connection that had the old one open.
 */
export function isFolderReplaced(error: unknown): boolean {
  const refusal: ImapAnswer = error instanceof ImapFailure && isRecord(error.cause) ? error.cause : {};
  return /deleted under us/i.test(refusal.responseText ?? '');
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

/** Converts the IMAP library's errors. No other code reads them. */
export function imapFailure(error: unknown): ImapFailure {
  if (error instanceof ImapFailure) return error;
  const failure: ImapAnswer = typeof error === 'object' && error !== null ? error : {};
  const { responseText = '', serverResponseCode, mailboxMissing = false } = failure;
  const refusal = imapRefusal(failure);
  const libraryCode = errorCode(error);
  const isDaily = refusal === 'for now' && isDailyLimit(responseText);
  const code = isDaily ? SERVER_LIMIT : libraryCode && (KNOWN_CODES[libraryCode] ?? libraryCode);
  return new ImapFailure(failureText(code, refusal), {
    code,
    refusal,
    serverResponseCode,
    mailboxMissing,
    cause: error,
  });
}

function failureText(code: string | undefined, refusal: Refusal | undefined): string {
  if (code === SERVER_LIMIT) {
    return 'Почтовый сервер временно ограничил доступ: слишком много запросов за день. Пароль менять не нужно.';
  }
  if (refusal === 'for now') {
    return 'Почтовый сервер временно не принимает запросы. Повторите позже, пароль менять не нужно.';
  }
  if (code === 'TOO_LARGE') return 'Письмо превышает лимит 30 МБ';
  if (code === 'ResponseProcessingFailed') return 'Ответ почтового сервера слишком длинный. Повторите позже.';
  if (refusal === 'sign-in') return 'Почтовый сервер отклонил вход.';
  if (refusal) return 'Почтовый сервер отклонил операцию. Обновите список писем и повторите.';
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
