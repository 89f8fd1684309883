/*
 * Turns an address book error code into a `UserError` with a Russian text for the user. The code
 * travels with the error, so callers can tell a conflict from invalid data without comparing
 * texts.
 */
import { UserError } from '../user-error.ts';

const TEXTS = {
  ADDRESS_BOOK_CONFLICT: 'Адресная книга изменилась на другом устройстве. Загрузите сохранённую версию.',
  ADDRESS_BOOK_INVALID:
    'Проверьте данные контакта или группы. Адреса контактов и названия групп должны быть уникальны.',
  ADDRESS_BOOK_OWNER_CHANGED: 'Аккаунт Velmora Sync изменился. Откройте адресную книгу заново.',
  ADDRESS_BOOK_LOCKED: 'Подтвердите пароль Velmora Sync, чтобы открыть адресную книгу.',
  ADDRESS_BOOK_UNAVAILABLE:
    'Адресная книга недоступна. Проверьте вход в Velmora Sync и подключение к интернету.',
  ADDRESS_BOOK_LIMIT: 'Адресная книга превышает допустимый размер.',
};
/**
 * Derived from the table, so a code without a text doesn't compile.
 */
type AddressBookErrorCode = keyof typeof TEXTS;

export function addressBookError(code: AddressBookErrorCode): UserError {
  return new UserError(TEXTS[code], { code });
}
