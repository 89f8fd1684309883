/*
 * Gives each failed Gmail request an error with a text for the user and a code for the program. A
 * refused request is judged by its HTTP status, and a 403 also by the reasons in its body. Errors
 * for limits and outages also carry `retryAt` and `isPassing`, which tell callers when to try
 * again and whether that is worthwhile. Callers compare the codes, so changing one changes their
 * behaviour.
 */
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { retryTime } from '../kit/waiting/repeated-reads.ts';

export const gmailError = (text: string, code = 'GMAIL_API', cause?: unknown): UserError =>
  new UserError(text, { code, cause });

export const invalidResponse = (cause?: unknown) =>
  gmailError('Gmail вернул некорректный ответ.', 'GMAIL_API_RESPONSE', cause);
export const messageGone = () => gmailError('Письмо больше не находится в этой папке.', 'NOT_FOUND');
export const staleMailbox = (cause?: unknown) =>
  gmailError('Список писем устарел. Обновите папку.', 'STALE_MAILBOX', cause);
export const folderMissing = () => gmailError('Папка отсутствует в Gmail.', 'FOLDER_MISSING');
export const letterTooLarge = () => gmailError('Письмо превышает лимит 30 МБ.', 'TOO_LARGE');
export const networkFailure = (text: string, cause?: unknown) => gmailError(text, 'GMAIL_API_NETWORK', cause);

/**
 * Also serves as a mark: `rateLimited` sets `isPassing` only for exactly this text.
 */
const RATE_TEXT = 'Gmail временно ограничил число запросов. Повторите позже.';

/** The error for Gmail's rate limit. `retryAt` is the time of the next attempt, or 0 if unknown. */
export const rateLimited = (retryAt = 0, text = RATE_TEXT) =>
  Object.assign(gmailError(text, 'GMAIL_API_RATE'), { retryAt, isPassing: text === RATE_TEXT });

/** Converts a refused request to an error. `body` is only needed for a 403, which has many possible reasons. */
export function refusalError({ status, headers }: Response, body: unknown): UserError {
  if (status === 403) return forbiddenError(body, retryTime(headers));
  // Every 404 gets this code, whatever was requested. `historyPage` depends on it to recognise
  // that its start has expired.
  if (status === 404) return messageGone();
  if (status === 413) return letterTooLarge();
  if (status === 429) return rateLimited(retryTime(headers));
  // `historyPage` takes this code for an expired page position if it had sent a page token.
  if (status === 400) {
    const text = 'Gmail отклонил запрос. Обновите список писем и повторите действие.';
    return gmailError(text, 'GMAIL_API_INVALID');
  }
  if (status === 401) return gmailError('Gmail не подтвердил доступ. Повторите действие.', 'GMAIL_API_AUTH');
  // All other statuses end here. A 503 is marked as passing, a 409 is not.
  const unavailable = networkFailure('Gmail временно недоступен. Попробуйте ещё раз позже.');
  return Object.assign(unavailable, { retryAt: retryTime(headers), isPassing: status >= 500 });
}

type Guidance = { reasons: readonly string[]; code: string; text: string };

/** The first match is reported, so that a wrong setting comes before a rate limit. */
const forbiddenGuidance: readonly Guidance[] = [
  {
    reasons: ['SERVICE_DISABLED', 'accessNotConfigured'],
    code: 'GMAIL_API_DISABLED',
    text: 'Gmail API отключён для приложения. Включите Gmail API в проекте Google Cloud, где создан OAuth-клиент, и повторите подключение.',
  },
  {
    reasons: ['domainPolicy'],
    code: 'GMAIL_API_DOMAIN_POLICY',
    text: 'Политика организации запрещает доступ к Gmail через это приложение. Обратитесь к администратору Google Workspace.',
  },
  {
    reasons: ['ACCESS_TOKEN_SCOPE_INSUFFICIENT', 'insufficientPermissions'],
    code: 'GMAIL_API_SCOPE',
    text: 'Gmail не получил нужных разрешений. Переподключите ящик и разрешите приложению доступ к почте.',
  },
  {
    reasons: ['DAILY_LIMIT_EXCEEDED', 'dailyLimitExceeded'],
    code: 'GMAIL_API_RATE',
    text: 'Исчерпан суточный лимит Gmail API. Повторите попытку после обновления квоты.',
  },
  {
    reasons: [
      'RATE_LIMIT_EXCEEDED',
      'QUOTA_EXCEEDED',
      'rateLimitExceeded',
      'userRateLimitExceeded',
      'quotaExceeded',
    ],
    code: 'GMAIL_API_RATE',
    text: RATE_TEXT,
  },
];

function forbiddenError(body: unknown, retryAt: number): UserError {
  const given = forbiddenReasons(body);
  // The order of the table decides, not that of the reply: with both `quotaExceeded` and
  // `accessNotConfigured` given, the disabled API is reported.
  const guidance = forbiddenGuidance.find(({ reasons }) => reasons.some((reason) => given.includes(reason)));
  if (!guidance) return gmailError('Gmail ограничил это действие для данного ящика.', 'GMAIL_API_FORBIDDEN');
  const { code, text } = guidance;
  // The daily limit shares its code with the short one, but its different text leaves `isPassing`
  // false.
  return code === 'GMAIL_API_RATE' ? rateLimited(retryAt, text) : gmailError(text, code);
}

/**
 * Collects reasons from both places where Google's replies may have them, `details` and `errors`.
 * A missing or malformed body gives an empty list, and so the general error for a 403.
 */
function forbiddenReasons(body: unknown): unknown[] {
  const error = isRecord(body) && isRecord(body.error) ? body.error : {};
  const isErrorInfo = (detail: JsonRecord) => String(detail['@type']).endsWith('/google.rpc.ErrorInfo');
  return [...records(error.details).filter(isErrorInfo), ...records(error.errors)].map(
    ({ reason }) => reason,
  );
}

const records = (value: unknown): JsonRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);
