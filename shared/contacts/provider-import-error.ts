/*
 * Turns the error codes of a contact import from a provider into `UserError`s with Russian texts.
 * The text table is also the list of known codes, so a new entry extends both the type and the
 * check at run time.
 */
import { UserError } from '../user-error.ts';

const TEXTS = {
  contacts_provider_invalid: 'Выберите источник и начните импорт контактов заново.',
  contacts_provider_owner_changed: 'Аккаунт Velmora Sync изменился. Откройте адресную книгу заново.',
  contacts_provider_session_expired: 'Сессия Velmora Sync завершилась. Войдите снова и повторите импорт.',
  contacts_provider_reconnect: 'Подключите аккаунт заново и разрешите чтение контактов.',
  contacts_provider_rate_limited: 'Сервис временно ограничил импорт контактов. Попробуйте позже.',
  contacts_provider_unavailable: 'Не удалось получить контакты. Проверьте подключение и попробуйте снова.',
  contacts_provider_service_disabled:
    'Google People API пока недоступен для Velmora Mail. Вы можете импортировать контакты из файла.',
  contacts_provider_limit: 'В адресной книге слишком много данных для одного импорта.',
  contacts_provider_browser_unavailable:
    'Не удалось открыть браузер. Проверьте браузер по умолчанию и попробуйте ещё раз.',
};
export type ContactProviderImportErrorCode = keyof typeof TEXTS;

/**
 * Narrows a code of unknown origin before it is used to look up a text. `Object.hasOwn` keeps
 * inherited names such as `toString` from passing as codes.
 */
export function isContactProviderImportErrorCode(code: unknown): code is ContactProviderImportErrorCode {
  return typeof code === 'string' && Object.hasOwn(TEXTS, code);
}

/**
 * `cause` hands the underlying error on to `UserError`, apart from the text for the user.
 */
export function contactProviderImportError(code: ContactProviderImportErrorCode, cause?: unknown): UserError {
  return new UserError(TEXTS[code], { code, cause });
}
