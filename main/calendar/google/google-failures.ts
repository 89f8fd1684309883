/*
 * Builds the errors of calendar requests: a message for the user and, where callers must tell
 * cases apart, a code. resourceError chooses among them by HTTP status and the reasons in Google's
 * answer. Its tests run from special to general and the first match wins, so their order matters.
 */
import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';

const UNKNOWN_RESPONSE = 'Google Календарь вернул неполный ответ. Повторите обновление.';
const OFFLINE = 'Не удалось связаться с Google Календарём. Проверьте подключение и обновите повестку.';
export const APP_PERMISSION_LOST = 'Войдите снова, чтобы восстановить доступ к Google Календарю.';
export const PERMISSION_LOST = 'Доступ к календарю Google потерян.';

/** The code for a change whose result is unknown. */
export const UNCERTAIN = 'GOOGLE_CALENDAR_EDIT_UNCERTAIN';

export const offline = (code?: string) => new UserError(OFFLINE, { code });
/**
 * A change passes UNCERTAIN as the code, because an incomplete answer to a write leaves its result
 * open.
 */
export const incompleteAnswer = (code?: string) => new UserError(UNKNOWN_RESPONSE, { code });
export const invalidEdit = (text: string) => new UserError(text, { code: 'GOOGLE_CALENDAR_EDIT_INVALID' });
export const editForbidden = (text = 'Редактирование Google Календаря недоступно.') =>
  new UserError(text, { code: 'GOOGLE_CALENDAR_EDIT_FORBIDDEN' });
export const eventConflict = () =>
  new UserError('Событие Google Календаря изменилось.', { code: 'GOOGLE_CALENDAR_EDIT_CONFLICT' });
export const signInRequired = () =>
  new UserError(APP_PERMISSION_LOST, { code: 'GOOGLE_CALENDAR_SIGNIN_REQUIRED' });

/** Converts Google's refusal to a message. `body` contains its reasons. */
export function resourceError(status: number, body: unknown): UserError {
  const reasons = reasonsOf(body);
  const hasReason = (...wanted: string[]) => reasons.some((reason) => wanted.includes(reason));
  if (status === 412) return eventConflict();
  // This code differs from that of signInRequired, so callers can tell a rejected token from
  // missing permission. The edit path converts it itself.
  if (status === 401) return new UserError(APP_PERMISSION_LOST, { code: 'GOOGLE_CALENDAR_ACCESS_TOKEN' });
  if (status === 403 && hasReason('insufficientPermissions', 'ACCESS_TOKEN_SCOPE_INSUFFICIENT')) {
    return signInRequired();
  }
  // Limits may arrive as 403, so the reasons are tested whatever the status. A 403 with
  // 'userRateLimitExceeded' matches here, as case is ignored.
  if (status === 429 || reasons.some((reason) => /rateLimitExceeded|quotaExceeded/i.test(reason))) {
    return new UserError('Google Календарь ограничил частоту запросов. Повторите обновление позже.');
  }
  // A 410 without the reason 'deleted' doesn't prove a loss and falls through to the general
  // message.
  if (status === 404 || (status === 410 && hasReason('deleted'))) {
    return new UserError(PERMISSION_LOST, { code: 'GOOGLE_CALENDAR_MISSING' });
  }
  if (status === 403 && hasReason('forbidden')) {
    return new UserError('Не удалось получить доступ к календарю Google.', {
      code: 'GOOGLE_CALENDAR_FORBIDDEN',
    });
  }
  if (status >= 500) return offline();
  return new UserError(
    'Не удалось получить данные Google Календаря. Проверьте доступ и повторите обновление.',
  );
}

/**
 * Collects reasons from both lists that an error may carry. A missing list adds nothing, and an
 * entry without a reason adds text that matches no test.
 */
function reasonsOf(body: unknown): string[] {
  const error = isRecord(body) && isRecord(body.error) ? body.error : {};
  return [error.errors, error.details].flatMap((list) =>
    Array.isArray(list) ? list.map((entry) => (isRecord(entry) ? String(entry.reason) : '')) : [],
  );
}
