import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { refusalOf } from './mail-refusal.ts';

const KEEPS_ITS_TEXT =
  /^(?:MAIL_OAUTH_|MAIL_CLOUD_|GMAIL_API_|GOOGLE_CALENDAR_|mail_translation_|mail_archive_timeout$|contacts_provider_|SYNC_)/;
const NAMES_ITS_SERVER = /^(?:MAIL_CONNECTION_CHECK|MAIL_SMTP_SEND|mail_delivery_unconfirmed)$/;
const SIGN_IN_REFUSED = /auth|login|credential/i;
const UNREACHABLE = /timeout|ECONN|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|socket/i;
/** The messages of `fetch` when a connection can't be made or breaks. */
const BROKEN_REQUEST = /^(?:fetch failed|terminated|net::ERR_\w+)$/;
const FAILED = 'Не удалось выполнить операцию.';

/** Converts any failure to the text that the user sees. */
export function mailError(error: unknown): string {
  const failure = error instanceof Error || isRecord(error) ? (error as Record<string, unknown>) : {};
  const code = typeof failure.code === 'string' ? failure.code : '';
  const message = typeof failure.message === 'string' ? failure.message : '';

  if (message && NAMES_ITS_SERVER.test(code)) return message.slice(0, 480);
  if (code === 'MAIL_LIST_TIMEOUT') return 'Почтовый сервер не ответил вовремя. Повторите загрузку писем.';
  // These errors describe their sign-in or time-out better than the general texts below.
  if (message && KEEPS_ITS_TEXT.test(code)) return message.slice(0, 400);
  const refusal = refusalOf(error);
  if (refusal === 'sign-in' || (!refusal && SIGN_IN_REFUSED.test(code))) {
    return 'Почтовый сервер отклонил вход. Проверьте пароль приложения и доступ IMAP.';
  }
  if (UNREACHABLE.test(`${code} ${message}`) || BROKEN_REQUEST.test(message)) {
    return 'Не удалось подключиться к почтовому серверу. Проверьте сеть и настройки.';
  }
  // Messages of the system and the database are English and may contain paths.
  if ('syscall' in failure || ('errcode' in failure && !(error instanceof UserError))) return FAILED;
  return message.slice(0, 400) || FAILED;
}
