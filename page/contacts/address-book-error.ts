/*
 * Turns a failed address book call into Russian text for the user. The text lookup and the
 * conflict check read the failure through the same upper-casing helper, so they agree on its code.
 */
import { errorCode } from '../../shared/user-error.ts';
import { errorMessage } from '../kit/process/error-message.ts';

const TEXTS: Readonly<Record<string, string>> = {
  ADDRESS_BOOK_LOCKED: 'Откройте зашифрованные данные Velmora Sync, чтобы пользоваться адресной книгой.',
  ADDRESS_BOOK_CONFLICT: 'Запись изменилась на другом устройстве. Ваши правки остались в форме.',
  ADDRESS_BOOK_INVALID:
    'Проверьте адрес и название. Контакт или группа с такими данными уже могут быть в книге.',
  ADDRESS_BOOK_OWNER_CHANGED: 'Аккаунт Velmora Sync изменился. Откройте адресную книгу заново.',
  ADDRESS_BOOK_UNAVAILABLE: 'Адресная книга Velmora Sync сейчас недоступна.',
  ADDRESS_BOOK_LIMIT: 'Достигнут лимит адресной книги. Удалите ненужные записи и повторите.',
};

/**
 * A failure without a code gives an empty string, which is no key of `TEXTS`, so the general
 * message is used.
 */
export const upperFailureCode = (failure: unknown): string => errorCode(failure)?.toUpperCase() ?? '';

/** Another device has changed the book meanwhile. */
export const isBookConflict = (failure: unknown) => upperFailureCode(failure) === 'ADDRESS_BOOK_CONFLICT';

export function addressBookErrorText(failure: unknown): string {
  return TEXTS[upperFailureCode(failure)] ?? errorMessage(failure);
}
