import { afterEach, expect, test, vi } from 'vitest';
import { canTranslateHere, type DeviceTranslationEnvironment } from './device-translator.ts';
import { createLetterTranslation } from './letter-translation.ts';
import { splitTranslationSegments } from './text-segments.ts';
import { translateOnDevice } from './translate-on-device.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const word = (length: number) => 'я'.repeat(length);

test.each([
  'Один абзац.\r\n\r\n  Другой.  \n',
  `${`${word(99)} `.repeat(40)}конец`,
  `${word(1499)}😀${word(1600)}`,
  ' \n ',
])('a text is split into pieces of limited length without splitting a character (%#)', (text) => {
  const segments = splitTranslationSegments(text);
  expect(segments.map((segment) => segment.text).join('')).toBe(text);
  for (const { text: piece, translate } of segments) {
    expect(piece.isWellFormed()).toBe(true);
    if (translate) expect([piece.length <= 1500, piece.trim() === piece]).toEqual([true, true]);
  }
});

/** A browser that detects English and translates to capitals. */
function browser(more: { availability?: string; isActive?: boolean; confidence?: number } = {}) {
  const { availability = 'available', isActive = true, confidence = 0.9 } = more;
  const environment: DeviceTranslationEnvironment = {
    translators: {
      availability: async () => availability,
      create: async () => ({ translate: async (text: string) => text.toUpperCase() }),
    },
    detectors: {
      availability: async () => 'available',
      create: async () => ({ detect: async () => [{ detectedLanguage: 'en', confidence }] }),
    },
    activation: { isActive },
  };
  return environment;
}
const letter = { subject: 'hello', text: 'one\n\ntwo', targetLanguage: 'ru' };
const onDevice = (request: object, environment: DeviceTranslationEnvironment) =>
  translateOnDevice({ ...letter, ...request }, { signal: new AbortController().signal, environment });

test('the device translates a letter line by line', async () => {
  expect(await onDevice({}, browser())).toEqual({
    ...{ subject: 'HELLO', text: 'ONE\n\nTWO' },
    ...{ sourceLanguage: 'en', targetLanguage: 'ru' },
  });
  // The line break U+0085 is not white space for JavaScript.
  expect(await onDevice({ text: 'one\u0085two' }, browser())).toMatchObject({ text: 'ONE\u0085TWO' });
  expect(await onDevice({ sourceLanguage: 'RU' }, browser())).toMatchObject({ text: letter.text });
});

test.each([
  [{ text: word(24_001) }, browser(), 'input-too-large'],
  [{ text: 'a\n'.repeat(81) }, browser(), 'input-too-large'],
  [{ targetLanguage: 'und' }, browser(), 'language-unsupported'],
  [{}, {}, 'unavailable'],
  [{}, browser({ confidence: 0.4 }), 'language-undetected'],
  [{}, browser({ availability: 'unavailable' }), 'language-unsupported'],
  [{}, browser({ availability: 'downloadable', isActive: false }), 'activation-required'],
])(
  'a translation on this device that is impossible gives the reason (%#)',
  async (request, environment, code) => {
    await expect(onDevice(request, environment)).rejects.toMatchObject({ code });
  },
);

test.each([
  [browser(), true],
  [browser({ availability: 'downloadable' }), false],
  [{}, false],
])(
  'translation in the browser is offered only if its models are installed (%#)',
  async (environment, isOffered) => {
    expect(await canTranslateHere(environment)).toBe(isOffered);
  },
);

test("translation in a browser that never answers isn't offered, and ends after a time limit", async () => {
  vi.useFakeTimers();
  const { translators, ...others } = browser();
  const never = () => new Promise<never>(() => {});
  const create = translators?.create ?? never;
  const isOffered = canTranslateHere({ translators: { availability: never, create } });
  const silent = { ...others, translators: { availability: async () => 'available', create: never } };
  const failure = onDevice({}, silent).catch((error: unknown) => error);
  await vi.advanceTimersByTimeAsync(61_000);
  expect([await isOffered, await failure]).toMatchObject([false, { code: 'failed' }]);
});

/** A letter that only the sync service can translate. The test gives its answers. */
function onService(languages: string[]) {
  const answers: ((answer: object) => void)[] = [];
  const translateMail = vi.fn(() => new Promise((resolve) => answers.push(resolve)));
  vi.stubGlobal('velmora', { translateMail });
  const context = { ...letter, syncOwner: 'anna', device: false, languages };
  const translation = createLetterTranslation(context);
  const answer = async (text: string) => {
    answers.shift()?.({ subject: '', text, sourceLanguage: 'fr', targetLanguage: translation.get().target });
    await vi.waitFor(() => {});
  };
  return { translation, translateMail, answer };
}

test('a letter is sent to the translation service only after the user agrees', async () => {
  const { translation, translateMail, answer } = onService(['en', 'de']);
  await translation.translate();
  expect([translation.get().engine, translation.get().target, translateMail.mock.calls]).toEqual([
    ...['private', 'en'],
    [],
  ]);
  const done = translation.translate();
  await answer('Hello');
  await done;
  expect(translation.get()).toMatchObject({ original: false, result: { text: 'Hello' }, busy: false });
  translation.toggleOriginal();
  expect(translation.get().original).toBe(true);
});

test('a late answer for another language is not shown', async () => {
  const { translation, answer } = onService(['en', 'de']);
  await translation.translate();
  const first = translation.translate();
  translation.changeLanguage('target', 'de');
  const second = translation.translate();
  await answer('Hello');
  await first;
  expect(translation.get()).toMatchObject({ busy: true, original: true });
  await answer('Hallo');
  await second;
  expect(translation.get()).toMatchObject({ result: { text: 'Hallo' } });
});
