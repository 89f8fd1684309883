/*
 * Checks single values of mail requests and returns them ready for use, or throws a `UserError`.
 * Rejections end in `fail`, whose `never` type lets it stand in a conditional expression.
 */
import { isMailAddress } from '../../../shared/mail/mail-address.ts';
import { isFolderPath, isUid } from '../../../shared/mail/message.ts';
import { isLine } from '../../../shared/text.ts';
import { UserError } from '../../../shared/user-error.ts';

export function fail(message: string, code = 'VALIDATION'): never {
  throw new UserError(message, { code });
}

/** Validates and trims one line of text. The limit applies before trimming. */
export function cleanString(value: unknown, name: string, max = 512, required = true): string {
  if (!isLine(value, max)) return fail(`Некорректное поле: ${name}`);
  const text = value.trim();
  if (required && text === '') return fail(`Некорректное поле: ${name}`);
  return text;
}

export function email(value: unknown): string {
  const address = cleanString(value, 'email', 320);
  return isMailAddress(address) ? address : fail('Укажите корректный email');
}

/** Validates a folder path. Without a folder it is the inbox. */
export function folderName(value: unknown): string {
  // Only undefined gets the default: null or an empty string must still pass `isFolderPath`.
  if (value === undefined) return 'INBOX';
  return isFolderPath(value) ? value : fail('Некорректная почтовая папка');
}

export function messageUid(value: unknown): number {
  // The text "42" becomes 42. `Number` would turn blank text into 0, so that stays a string.
  const uid = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  return isUid(uid) ? uid : fail('Некорректный UID письма');
}
