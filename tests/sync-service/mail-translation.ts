import { isText, MalformedRequest, Refusal, readForm, textUpTo } from '../stand-ins/forms.ts';
import type { Chapter } from './chapter.ts';
import type { MailSettings } from './mail-settings.ts';

const MAX_LENGTH = 12_000;

export function mailTranslationChapter(settings: MailSettings): Chapter {
  return {
    malformedCode: 'mail_translation_invalid',
    signedIn: {
      async 'POST /v1/mail-translation'({ user, body }) {
        const form = readForm(
          body,
          { subject: textUpTo(1024), text: isText, targetLanguage: isText, syncOwner: isText },
          { sourceLanguage: isText },
        );
        const { subject, text, sourceLanguage = 'auto', targetLanguage, syncOwner } = form;
        if (syncOwner !== user.id) throw new Refusal(409, 'mail_translation_owner_changed');
        if (subject.length + text.length > MAX_LENGTH) throw new MalformedRequest('the letter is too long');
        if (!`${subject}${text}`.trim()) throw new MalformedRequest('there is nothing to translate');
        const { translationLanguages: languages } = settings;
        const isOffered =
          languages.includes(targetLanguage) && ['auto', ...languages].includes(sourceLanguage);
        if (!isOffered) throw new Refusal(400, 'mail_translation_unsupported');
        const found =
          sourceLanguage === 'auto'
            ? (languages.find((other) => other !== targetLanguage) ?? 'en')
            : sourceLanguage;
        return {
          subject: subject && settings.translate(subject, targetLanguage),
          text: text && settings.translate(text, targetLanguage),
          sourceLanguage: found,
          targetLanguage,
        };
      },
    },
  };
}
