import { UserError } from './user-error.ts';

/** Checks the pass phrases of files that leave this computer. */
export function isPassphrase(phrase: unknown): phrase is string {
  return typeof phrase === 'string' && phrase.length >= 12 && phrase.length <= 1024;
}

export function assertPassphrase(phrase: unknown): asserts phrase is string {
  if (!isPassphrase(phrase)) throw new UserError('Введите фразу длиной от 12 до 1024 символов.');
}
