import { UserError } from '../user-error.ts';

const UNAVAILABLE = 'mail_translation_unavailable';
const TRANSLATION_ERROR_TEXTS: Readonly<Record<string, string>> = {
  mail_translation_invalid: 'Проверьте язык и текст письма перед переводом.',
  mail_translation_owner_changed: 'Аккаунт Velmora Sync изменился. Откройте письмо снова.',
  mail_translation_busy: 'Переводчик занят. Попробуйте немного позже.',
  mail_translation_too_large: 'Письмо слишком длинное для перевода на сервере Velmora.',
  mail_translation_unsupported: 'Переводчик Velmora не поддерживает эту языковую пару.',
  mail_translation_timeout: 'Переводчик не успел ответить. Попробуйте снова.',
  [UNAVAILABLE]: 'Переводчик Velmora сейчас недоступен.',
};

/** Accepts unknown codes too, because a newer service may send them. */
export function mailTranslationError(code: string): UserError {
  const known = Object.hasOwn(TRANSLATION_ERROR_TEXTS, code) ? code : UNAVAILABLE;
  return new UserError(TRANSLATION_ERROR_TEXTS[known] ?? '', { code: known });
}
