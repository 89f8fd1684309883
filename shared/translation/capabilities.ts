import { isRecord } from '../records.ts';

/** The languages between which the sync service translates mail. */
export type MailTranslationCapabilities = { languages: string[] };

const LANGUAGE = /^[a-z]{2,3}(?:-[a-z0-9]{2,8})?$/;
const MAX_LANGUAGES = 50;

export const isLanguageCode = (value: unknown): value is string =>
  typeof value === 'string' && LANGUAGE.test(value);

/** Returns undefined if the service offers nothing usable. */
export function readMailTranslationCapabilities(input: unknown): MailTranslationCapabilities | undefined {
  const languages = isRecord(input) ? input.languages : undefined;
  const isUsable =
    Array.isArray(languages) &&
    languages.length > 0 &&
    languages.length <= MAX_LANGUAGES &&
    languages.every(isLanguageCode);
  return isUsable ? { languages: [...new Set(languages)] } : undefined;
}
