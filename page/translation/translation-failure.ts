import { mailTranslationError } from '../../shared/translation/translation-errors.ts';
import { errorCode } from '../../shared/user-error.ts';

type DeviceFailureCode =
  | 'activation-required'
  | 'detection-unavailable'
  | 'language-undetected'
  | 'language-unsupported'
  | 'input-too-large'
  | 'quota-exceeded'
  | 'unavailable'
  | 'failed';

/** The reason why this computer couldn't translate. */
export class DeviceMailTranslationError extends Error {
  override name = 'DeviceMailTranslationError';
  readonly code: DeviceFailureCode;
  /** The letter's language, if it was detected. */
  readonly sourceLanguage: string | undefined;

  constructor(code: DeviceFailureCode, sourceLanguage?: string) {
    super(code);
    this.code = code;
    this.sourceLanguage = sourceLanguage;
  }
}

const UNDETECTED = 'Не удалось определить язык письма. Выберите язык оригинала.';
const TOO_LONG = 'Письмо слишком длинное для перевода. Оригинал доступен для чтения.';
const DEVICE_TEXTS: Readonly<Record<string, string>> = {
  'activation-required': 'Нажмите «Перевести письмо» ещё раз, чтобы загрузить языковую модель.',
  'detection-unavailable': UNDETECTED,
  'language-undetected': UNDETECTED,
  'language-unsupported': 'Этот перевод недоступен на устройстве. Попробуйте выбрать другой язык.',
  'input-too-large': TOO_LONG,
  'quota-exceeded': TOO_LONG,
  unavailable: 'Перевод на устройстве недоступен. Попробуйте открыть письмо в настольном Chrome.',
};

export function translationErrorMessage(failure: unknown): string {
  const code = errorCode(failure) ?? '';
  if (code.startsWith('mail_translation_')) return mailTranslationError(code).message;
  return DEVICE_TEXTS[code] ?? 'Не удалось перевести письмо. Повторите попытку.';
}
