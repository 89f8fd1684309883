import { errorCode, UserError } from '../../../shared/user-error.ts';

const FAILURES = {
  ADDRESS_BOOK_IMPORT_ENCODING: {
    message: 'Сохраните файл контактов в кодировке UTF-8.',
    shown: 'Не удалось прочитать кодировку. Попробуйте сохранить файл в UTF-8.',
  },
  ADDRESS_BOOK_IMPORT_FORMAT: {
    message: 'Не удалось прочитать файл контактов CSV или vCard 3.0/4.0.',
    shown: 'Не удалось прочитать файл контактов. Выберите CSV или vCard.',
  },
  ADDRESS_BOOK_IMPORT_LIMIT: {
    message: 'В файле слишком много данных. Допустимо до 2 МиБ, 3000 записей и 256 столбцов CSV.',
    shown: 'Файл превышает лимит импорта. Разделите его на несколько файлов и попробуйте ещё раз.',
  },
};
type Code = keyof typeof FAILURES;

const failure = (code: Code) => new UserError(FAILURES[code].message, { code });
export const badEncoding = () => failure('ADDRESS_BOOK_IMPORT_ENCODING');
export const badFormat = () => failure('ADDRESS_BOOK_IMPORT_FORMAT');
export const tooMuch = () => failure('ADDRESS_BOOK_IMPORT_LIMIT');
export const isTooMuch = (error: unknown) => errorCode(error) === 'ADDRESS_BOOK_IMPORT_LIMIT';

export function contactsFileErrorText(error: unknown): string {
  const code = errorCode(error) ?? '';
  return Object.hasOwn(FAILURES, code)
    ? FAILURES[code as Code].shown
    : 'Не удалось прочитать файл. Выберите его ещё раз.';
}
