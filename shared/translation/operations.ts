import { operation } from '../bridge/operation.ts';

export type MailTranslationRequest = {
  syncOwner: string;
  subject: string;
  text: string;
  /** "auto" or missing if the service should detect the language. */
  sourceLanguage?: string;
  targetLanguage: string;
};

export type MailTranslationResult = {
  subject: string;
  text: string;
  sourceLanguage: string;
  targetLanguage: string;
};

export const translationOperations = {
  translateMail: operation<MailTranslationRequest, MailTranslationResult>(),
};
