import type { MailTranslationRequest, MailTranslationResult } from '../../shared/translation/operations.ts';
import {
  assertInputQuota,
  assertUserActivation,
  canCreate,
  type DeviceTranslationEnvironment,
  deviceTranslationEnvironment,
  modelCreateOptions,
  type OnDownload,
  type Translator,
} from './device-translator.ts';
import {
  splitTranslationSegments,
  surrogateSafeCut,
  type TextSegment,
  TRANSLATION_SEGMENT_MAX,
} from './text-segments.ts';
import { DeviceMailTranslationError } from './translation-failure.ts';

const DEVICE_TRANSLATION_INPUT_MAX = 24_000;
const TRANSLATION_SEGMENT_LIMIT = 80;
const TRANSLATION_OUTPUT_MAX = 96_000;
const MIN_CONFIDENCE = 0.5;
const NO_LANGUAGE: readonly unknown[] = ['und', 'mul', 'zxx'];

/** Some browsers never answer and ignore cancelling, so the wait ends after this time. */
const SILENCE_MS = 60_000;

type Options = {
  signal: AbortSignal;
  onDownload?: OnDownload;
  environment?: DeviceTranslationEnvironment;
};

type Watched = Options & { onProgress: () => void };

/** Translates a letter on this computer. No text leaves the page. */
export async function translateOnDevice(
  request: Omit<MailTranslationRequest, 'syncOwner'>,
  { signal, onDownload, environment }: Options,
): Promise<MailTranslationResult> {
  const { promise: silence, reject } = Promise.withResolvers<never>();
  const limit = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const giveUp = () => {
    reject(new DeviceMailTranslationError('failed'));
    limit.abort();
  };
  const onProgress = () => {
    clearTimeout(timer);
    timer = setTimeout(giveUp, SILENCE_MS);
  };
  onProgress();
  const translation = translate(request, {
    signal: AbortSignal.any([signal, limit.signal]),
    onProgress,
    onDownload(...progress) {
      onProgress();
      onDownload?.(...progress);
    },
    ...(environment && { environment }),
  });
  return Promise.race([translation, silence]).finally(() => clearTimeout(timer));
}

async function translate(
  request: Omit<MailTranslationRequest, 'syncOwner'>,
  options: Watched,
): Promise<MailTranslationResult> {
  const { signal } = options;
  let sourceLanguage: string | undefined;
  try {
    signal.throwIfAborted();
    const { subject, text } = request;
    if (subject.length + text.length > DEVICE_TRANSLATION_INPUT_MAX)
      throw new DeviceMailTranslationError('input-too-large');
    const targetLanguage = canonicalLanguageTag(request.targetLanguage);
    const isGiven = request.sourceLanguage !== undefined && request.sourceLanguage !== 'auto';
    sourceLanguage = isGiven ? canonicalLanguageTag(request.sourceLanguage) : undefined;
    if (!targetLanguage || (isGiven && !sourceLanguage)) {
      throw new DeviceMailTranslationError('language-unsupported');
    }
    const parts = [splitTranslationSegments(subject), splitTranslationSegments(text)];
    const count = parts.flat().filter(({ translate }) => translate).length;
    if (count > TRANSLATION_SEGMENT_LIMIT) throw new DeviceMailTranslationError('input-too-large');

    const { environment = deviceTranslationEnvironment() } = options;
    if (count > 0 && sourceLanguage !== targetLanguage) {
      if (!canCreate(environment.translators)) throw new DeviceMailTranslationError('unavailable');
      sourceLanguage ??= await detectLanguage(request, { ...options, environment });
    }
    if (!sourceLanguage) throw new DeviceMailTranslationError('language-undetected');
    const pair = { sourceLanguage, targetLanguage };
    if (count === 0 || sourceLanguage === targetLanguage) return { ...pair, subject, text };
    const [newSubject = '', newText = ''] = await translateParts(parts, pair, { ...options, environment });
    return { ...pair, subject: newSubject, text: newText };
  } catch (error) {
    signal.throwIfAborted();
    throw ownFailure(error, sourceLanguage);
  }
}

type Prepared = Watched & Required<Pick<Options, 'environment'>>;

async function detectLanguage(
  { subject, text }: Pick<MailTranslationRequest, 'subject' | 'text'>,
  { signal, onDownload, environment }: Prepared,
): Promise<string | undefined> {
  const { detectors } = environment;
  if (!detectors || !canCreate(detectors)) throw new DeviceMailTranslationError('detection-unavailable');
  const availability = await detectors.availability();
  signal.throwIfAborted();
  if (availability === 'unavailable') throw new DeviceMailTranslationError('detection-unavailable');
  assertUserActivation(availability, environment);
  const detector = await detectors.create(modelCreateOptions('detection', signal, onDownload));
  try {
    signal.throwIfAborted();
    const whole = `${text.trim()}\n${subject.trim()}`.trim();
    const sample = whole.slice(0, surrogateSafeCut(whole, TRANSLATION_SEGMENT_MAX));
    await assertInputQuota(detector, sample, signal);
    const [best] = await detector.detect(sample, { signal });
    signal.throwIfAborted();
    const isSure = Number.isFinite(best?.confidence) && Number(best?.confidence) >= MIN_CONFIDENCE;
    return isSure ? canonicalLanguageTag(best?.detectedLanguage) : undefined;
  } finally {
    detector.destroy?.();
  }
}

async function translateParts(
  parts: readonly TextSegment[][],
  pair: { sourceLanguage: string; targetLanguage: string },
  { signal, onDownload, onProgress, environment }: Prepared,
): Promise<string[]> {
  const { sourceLanguage } = pair;
  const { translators } = environment;
  const availability = (await translators?.availability(pair)) ?? 'unavailable';
  signal.throwIfAborted();
  if (!translators || availability === 'unavailable') {
    throw new DeviceMailTranslationError('language-unsupported', sourceLanguage);
  }
  assertUserActivation(availability, environment, sourceLanguage);
  const options = modelCreateOptions('translation', signal, onDownload);
  const translator = await translators.create({ ...pair, ...options });
  try {
    let length = 0;
    const translated: string[] = [];
    for (const segments of parts) {
      let whole = '';
      for (const { text, translate } of segments) {
        signal.throwIfAborted();
        const piece = translate ? await translatePiece(translator, text, signal) : text;
        onProgress();
        whole += piece;
        length += piece.length;
        if (length > TRANSLATION_OUTPUT_MAX) throw new DeviceMailTranslationError('input-too-large');
      }
      translated.push(whole);
    }
    return translated;
  } finally {
    translator.destroy?.();
  }
}

async function translatePiece(translator: Translator, text: string, signal: AbortSignal): Promise<string> {
  await assertInputQuota(translator, text, signal);
  const answer = await translator.translate(text, { signal });
  signal.throwIfAborted();
  const isText = typeof answer === 'string' && answer.length <= TRANSLATION_OUTPUT_MAX;
  const piece = isText ? answer.replace(/[\r\n\u0085\u2028\u2029]+/g, ' ').trim() : '';
  if (piece === '') throw new DeviceMailTranslationError('failed');
  return piece;
}

/** The language tag without extensions, in canonical case. Undefined if it is not a valid tag. */
function canonicalLanguageTag(tag: unknown): string | undefined {
  if (typeof tag !== 'string' || tag.length > 64) return undefined;
  try {
    const { baseName, language } = new Intl.Locale(tag);
    return NO_LANGUAGE.includes(language) ? undefined : baseName;
  } catch {
    return undefined;
  }
}

function ownFailure(error: unknown, sourceLanguage: string | undefined): unknown {
  if (error instanceof DeviceMailTranslationError) return error;
  const name = error instanceof Error || error instanceof DOMException ? error.name : '';
  if (name === 'AbortError') return error;
  if (name === 'NotAllowedError')
    return new DeviceMailTranslationError('activation-required', sourceLanguage);
  if (name === 'NotSupportedError')
    return new DeviceMailTranslationError('language-unsupported', sourceLanguage);
  return new DeviceMailTranslationError(name === 'QuotaExceededError' ? 'quota-exceeded' : 'failed');
}
