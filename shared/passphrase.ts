import { UserError } from './user-error.ts';

/** The one rule for the phrases that protect the files a user takes along. */
export function assertPassphrase(phrase: unknown): asserts phrase is string {
  if (typeof phrase !== 'string' || phrase.length < 12 || phrase.length > 1024) {
    throw new UserError('Введите фразу длиной от 12 до 1024 символов.');
  }
}
