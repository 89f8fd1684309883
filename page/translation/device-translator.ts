/*
 * Wraps the browser's built-in translation and language detection models. The environment object
 * gathers the browser's entry points, so the checks can run on substitutes as well. The helpers
 * cover the steps around a model: whether one is available, whether a click is needed first, how
 * download progress is reported, and whether a text fits the model's quota. Refusals that concern
 * the user are thrown as DeviceMailTranslationError with a code.
 */
import { DeviceMailTranslationError } from './translation-failure.ts';

/** The browser's interface for translating on the computer, where it exists. */
type Monitor = (events: EventTarget) => void;
type CreateOptions = { signal: AbortSignal; monitor?: Monitor };
type Pair = { sourceLanguage: string; targetLanguage: string };
/**
 * Every member is optional, so callers have to check before using one; assertInputQuota does so
 * for the first two.
 */
type Measured = {
  inputQuota?: number;
  measureInputUsage?(text: string, options: { signal: AbortSignal }): Promise<number>;
  destroy?(): void;
};
/**
 * The result is typed unknown, so whoever calls translate must check that it is text.
 */
export type Translator = Measured & {
  translate(text: string, options: { signal: AbortSignal }): Promise<unknown>;
};
type LanguageDetector = Measured & {
  detect(
    text: string,
    options: { signal: AbortSignal },
  ): Promise<{ detectedLanguage?: unknown; confidence?: unknown }[]>;
};
type Factory<Model, Options> = {
  availability(options?: Options): Promise<string>;
  create(options: Options & CreateOptions): Promise<Model>;
};
export type DeviceTranslationEnvironment = {
  translators?: Factory<Translator, Pair> | undefined;
  detectors?: Factory<LanguageDetector, object> | undefined;
  activation?: { isActive: boolean } | undefined;
};

/**
 * Reads the globals on each call. Where the browser lacks these interfaces the factories are
 * simply undefined.
 */
export function deviceTranslationEnvironment(): DeviceTranslationEnvironment {
  const host = globalThis as {
    Translator?: Factory<Translator, Pair>;
    LanguageDetector?: Factory<LanguageDetector, object>;
  };
  return {
    translators: host.Translator,
    detectors: host.LanguageDetector,
    activation: navigator.userActivation,
  };
}

/**
 * Checks the methods and not just the object, so a partial implementation counts as absent.
 */
export const canCreate = (factory: Partial<Factory<unknown, never>> | undefined): boolean =>
  typeof factory?.availability === 'function' && typeof factory.create === 'function';

/** A browser that has its models answers at once. */
const ANSWER_MS = 2_000;
/**
 * This single pair decides the answer for the whole computer; other pairs are not probed.
 */
const PROBE = { sourceLanguage: 'en', targetLanguage: 'ru' };

/**
 * Whether this computer can translate. The program's windows never receive a model that the browser would have to
 * download, although the browser offers it; one of them doesn't even answer.
 */
export async function canTranslateHere({ translators }: DeviceTranslationEnvironment): Promise<boolean> {
  if (!translators || !canCreate(translators)) return false;
  // Resolves to 'unavailable' after two seconds, so a browser that never answers can't hold up the
  // caller.
  const { promise: silence, resolve } = Promise.withResolvers<string>();
  const timer = setTimeout(resolve, ANSWER_MS, 'unavailable');
  // A rejected check counts as unavailable too, so the race always ends with a status.
  const availability = await Promise.race([translators.availability(PROBE), silence]).catch(
    () => 'unavailable',
  );
  clearTimeout(timer);
  // A model that is still to be downloaded, or is downloading, counts as no; 'available' gives
  // true.
  return !['unavailable', 'downloadable', 'downloading'].includes(availability);
}

/** The browser starts downloading a model only right after a click. */
export function assertUserActivation(
  availability: string,
  { activation }: DeviceTranslationEnvironment,
  sourceLanguage?: string,
): void {
  const isMissing = availability === 'downloadable' || availability === 'downloading';
  // Only an explicit false blocks. Where the browser doesn't report activation, the attempt goes
  // ahead.
  if (isMissing && activation?.isActive === false) {
    throw new DeviceMailTranslationError('activation-required', sourceLanguage);
  }
}

export type ModelStage = 'detection' | 'translation';
export type OnDownload = (stage: ModelStage, fraction: number) => void;

/**
 * Without a listener no monitor is passed at all, so the model is created with the signal alone.
 */
export function modelCreateOptions(
  stage: ModelStage,
  signal: AbortSignal,
  onDownload: OnDownload | undefined,
): CreateOptions {
  if (!onDownload) return { signal };
  return {
    signal,
    monitor: (events) =>
      events.addEventListener('downloadprogress', (event) => {
        const { loaded, total } = event as ProgressEvent;
        // Without a positive total, loaded is taken as the fraction itself: 50 of 200 gives 0.25,
        // and 0.4 with a total of 0 stays 0.4.
        const fraction = total > 0 ? loaded / total : loaded;
        // Late events after an abort are dropped, as are values that aren't finite. The rest is
        // clamped to the range from 0 to 1 before it is reported.
        if (!signal.aborted && Number.isFinite(fraction)) {
          onDownload(stage, Math.min(Math.max(fraction, 0), 1));
        }
      }),
  };
}

export async function assertInputQuota(model: Measured, text: string, signal: AbortSignal): Promise<void> {
  // A missing or infinite quota means there is nothing to compare with, so the text passes
  // unmeasured.
  if (!Number.isFinite(model.inputQuota) || !model.measureInputUsage) return;
  const usage = await model.measureInputUsage(text, { signal });
  // A text that fills the quota exactly still passes: with a quota of 1000, a usage of 1000 is
  // accepted and 1001 throws.
  if (usage > Number(model.inputQuota)) throw new DeviceMailTranslationError('quota-exceeded');
}
