import { isRecord, type JsonRecord } from '../records.ts';
import { isLanguageCode, type MailTranslationCapabilities } from './capabilities.ts';
import type { MailTranslationRequest, MailTranslationResult } from './operations.ts';
import { mailTranslationError } from './translation-errors.ts';

const MAX_SUBJECT = 1_024;
const MAX_SENT = 12_000;
const MAX_ANSWER = 120_000;

/** Returns the part of a letter that the sync service receives: its subject and its text. */
export function mailTranslationBody(
  input: unknown,
  owner: string | undefined,
  { languages }: MailTranslationCapabilities,
): MailTranslationRequest {
  const { syncOwner, subject, text, sourceLanguage, targetLanguage }: JsonRecord = isRecord(input)
    ? input
    : {};
  if (!owner || syncOwner !== owner) throw mailTranslationError('mail_translation_owner_changed');
  const isOffered = (language: unknown): language is string =>
    typeof language === 'string' && languages.includes(language);
  const isSource = sourceLanguage === undefined || sourceLanguage === 'auto' || isOffered(sourceLanguage);
  const isComplete = typeof subject === 'string' && typeof text === 'string' && isOffered(targetLanguage);
  if (!isComplete || !isSource || !`${subject}${text}`.trim()) {
    throw mailTranslationError('mail_translation_invalid');
  }
  if (subject.length > MAX_SUBJECT || subject.length + text.length > MAX_SENT) {
    throw mailTranslationError('mail_translation_too_large');
  }
  return {
    subject,
    text,
    ...(sourceLanguage !== undefined && { sourceLanguage }),
    targetLanguage,
    syncOwner: owner,
  };
}

export function readMailTranslationResult(input: unknown, expectedTarget: string): MailTranslationResult {
  const { subject, text, sourceLanguage, targetLanguage }: JsonRecord = isRecord(input) ? input : {};
  const isSound =
    typeof subject === 'string' &&
    typeof text === 'string' &&
    subject.length + text.length <= MAX_ANSWER &&
    subject.isWellFormed() &&
    text.isWellFormed() &&
    isLanguageCode(sourceLanguage) &&
    targetLanguage === expectedTarget;
  if (!isSound) throw mailTranslationError('mail_translation_unavailable');
  return { subject, text, sourceLanguage, targetLanguage };
}
