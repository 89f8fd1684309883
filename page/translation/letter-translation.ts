import type { MailTranslationResult } from '../../shared/translation/operations.ts';
import { mailTranslationError } from '../../shared/translation/translation-errors.ts';
import { errorCode } from '../../shared/user-error.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { createStore } from '../kit/state/store.ts';
import type { ModelStage } from './device-translator.ts';
import { translateOnDevice } from './translate-on-device.ts';
import { DeviceMailTranslationError, translationErrorMessage } from './translation-failure.ts';

export const TRANSLATION_LANGUAGES = ['ru', 'en', 'de', 'fr', 'es', 'it', 'pt', 'uk', 'tr', 'zh', 'ja'];
/** After these failures the user can name the letter's language. */
const OTHER_SOURCE_HELPS = ['detection-unavailable', 'language-undetected', 'language-unsupported'];

type TranslationContext = {
  subject: string;
  text: string;
  syncOwner: string | undefined;
  device: boolean;
  /** The languages of the sync service. Empty if it doesn't translate. */
  languages: readonly string[];
};

export type TranslationView = {
  target: string;
  source: string;
  /** "private" is the sync service. */
  engine: 'device' | 'private';
  /** Set while the original is shown. */
  original: boolean;
  busy: boolean;
  /** Set when the user can name the letter's language. */
  manualSource: boolean;
  result: MailTranslationResult | undefined;
  error: string | undefined;
  notice: string | undefined;
  active: { stage: ModelStage; percent: number } | undefined;
};

const NOTHING_SHOWN = { original: true, result: undefined, error: undefined, notice: undefined };
const DEFAULT_TRANSLATION_VIEW: TranslationView = {
  target: 'ru',
  source: 'auto',
  engine: 'device',
  busy: false,
  manualSource: false,
  active: undefined,
  ...NOTHING_SHOWN,
};

/** Translates one letter. Another letter gets a translation of its own. */
export function createLetterTranslation(context: TranslationContext) {
  const { subject, text, syncOwner, device, languages } = context;
  const store = createStore<TranslationView>(DEFAULT_TRANSLATION_VIEW);
  let running: AbortController | undefined;

  function cancel(): void {
    running?.abort();
    running = undefined;
    store.set({ busy: false, active: undefined });
  }

  function privateSetup(): void {
    if (languages.length === 0) return;
    cancel();
    const wanted = [store.get().target, 'ru'].find((language) => languages.includes(language));
    const target = wanted ?? languages[0] ?? 'ru';
    store.set({ ...DEFAULT_TRANSLATION_VIEW, engine: 'private', target });
  }

  function request(signal: AbortSignal): Promise<MailTranslationResult> {
    const { engine, source: sourceLanguage, target: targetLanguage } = store.get();
    const letter = { subject, text, sourceLanguage, targetLanguage };
    if (engine === 'device') {
      return translateOnDevice(letter, {
        signal,
        onDownload: (stage, fraction) => {
          if (!signal.aborted) store.set({ active: { stage, percent: Math.round(fraction * 100) } });
        },
      });
    }
    if (!syncOwner) {
      return Promise.reject(mailTranslationError('mail_translation_unavailable'));
    }
    return requireDesktopBridge().translateMail({ ...letter, syncOwner });
  }

  function showFailure(error: unknown): void {
    const { engine, source, manualSource } = store.get();
    const code = errorCode(error) ?? '';
    const isPairUnknown =
      code === 'mail_translation_unsupported' && engine === 'private' && source === 'auto';
    const found = error instanceof DeviceMailTranslationError ? error.sourceLanguage : undefined;
    store.set({
      error: translationErrorMessage(error),
      manualSource: manualSource || isPairUnknown || OTHER_SOURCE_HELPS.includes(code),
      source: found ?? source,
    });
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    cancel,
    device,
    privateLanguages: languages,
    privateSetup,
    deviceSetup(): void {
      if (!device) return;
      cancel();
      const { target } = store.get();
      store.set({
        ...DEFAULT_TRANSLATION_VIEW,
        target: TRANSLATION_LANGUAGES.includes(target) ? target : 'ru',
      });
    },
    changeLanguage(field: 'target' | 'source', language: string): void {
      cancel();
      store.set({ ...NOTHING_SHOWN, [field]: language });
    },
    toggleOriginal(): void {
      const { result, original } = store.get();
      if (result) store.set({ original: !original, error: undefined });
    },
    async translate(): Promise<void> {
      if (running) return;
      if (store.get().engine === 'device' && !device) return privateSetup();
      const own = new AbortController();
      running = own;
      store.set({ busy: true, active: undefined, error: undefined, notice: undefined, original: true });
      try {
        const result = await request(own.signal);
        if (running !== own) return;
        if (result.sourceLanguage === result.targetLanguage) {
          store.set({ notice: 'Письмо уже на выбранном языке.' });
        } else store.set({ result, original: false });
      } catch (error) {
        if (running === own) showFailure(error);
      }
      // Only the current request may be cancelled here; a newer one goes on.
      if (running === own) cancel();
    },
  };
}

export type LetterTranslation = ReturnType<typeof createLetterTranslation>;
