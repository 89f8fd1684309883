import type { ContactProvider } from '../../../shared/contacts/contact-import.ts';
import type { ContactProviderImportErrorCode } from '../../../shared/contacts/provider-import-error.ts';
import { errorCode } from '../../../shared/user-error.ts';

/** In display order. */
export const CONTACT_PROVIDERS: readonly ContactProvider[] = ['google', 'microsoft'];
export const CONTACT_PROVIDER_LABELS = { google: 'Gmail', microsoft: 'Outlook' };

const TEXTS: Partial<Record<ContactProviderImportErrorCode, string>> = {
  contacts_provider_owner_changed: 'Аккаунт Velmora Sync изменился. Откройте адресную книгу заново.',
  contacts_provider_browser_unavailable:
    'Не удалось открыть браузер. Проверьте браузер по умолчанию и попробуйте ещё раз.',
  contacts_provider_reconnect: 'Войдите в почтовый сервис ещё раз и подтвердите доступ к контактам.',
  contacts_provider_service_disabled:
    'Для Velmora Mail нужно включить Google People API. Пока можно импортировать контакты из файла.',
  contacts_provider_rate_limited: 'Почтовый сервис ограничил число запросов. Подождите и попробуйте снова.',
  contacts_provider_limit: 'Контактов слишком много для одного импорта. Загрузите часть контактов из файла.',
  contacts_provider_invalid: 'Не удалось обработать запрос импорта. Выберите источник ещё раз.',
  contacts_provider_unavailable:
    'Импорт из почтового сервиса сейчас недоступен. Попробуйте позже или выберите файл.',
};

export function contactsProviderErrorText(failure: unknown): string {
  const text = TEXTS[errorCode(failure) as ContactProviderImportErrorCode];
  return text ?? 'Не удалось загрузить контакты. Выберите источник ещё раз.';
}
