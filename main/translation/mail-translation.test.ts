/*
 * Runs `translateMail` against a sync service that lives in memory. Before each test a new
 * service, user, session and profile store are made, and the operation reads its session from that
 * store and sends through the service's own `fetch`. The tests cover a successful translation,
 * letters that are refused, and the texts shown after a failure.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { lost, refused } from '../../tests/stand-ins/plays.ts';
import { createSyncService, type SyncService } from '../../tests/sync-service/sync-service.ts';
import { createDesktopMailTranslation } from './mail-translation.ts';

const LANGUAGES = ['ru', 'en'];
let service: SyncService;
let store: ReturnType<typeof createProfileInMemory>;
let syncOwner: string;
let translateMail: ReturnType<typeof createDesktopMailTranslation>['translateMail'];

beforeEach(() => {
  service = createSyncService();
  service.mail.translationLanguages = LANGUAGES;
  const user = service.addUser({ email: 'anna@example.org', credential: 'x'.repeat(43) });
  syncOwner = user.id;
  const { token } = service.openSession(user);
  const sync = { serverUrl: service.origin, token, userId: user.id, credentialVersion: 2 as const };
  store = createProfileInMemory({ sync });
  ({ translateMail } = createDesktopMailTranslation({
    load: store.load,
    origin: service.origin,
    fetchImpl: service.fetch,
    // The operation offers the same list as the service, so `de` in the table below is outside
    // both.
    capabilities: () => ({ languages: LANGUAGES }),
  }));
});
// Runs after every test, so a test whose own expectations hold still fails if the service has
// noted a malformed request.
afterEach(() => {
  expect(service.malformed).toEqual([]);
});

/**
 * `syncOwner` is read at the call, after `beforeEach` has set it. Fields in `more` come last and
 * replace the defaults.
 */
const letter = (more: object = {}) => ({
  syncOwner,
  subject: 'Hello',
  text: 'One',
  targetLanguage: 'ru',
  ...more,
});

test('the service translates subject and text', async () => {
  expect(await translateMail(letter())).toEqual({
    subject: service.mail.translate('Hello', 'ru'),
    text: service.mail.translate('One', 'ru'),
    sourceLanguage: 'en',
    targetLanguage: 'ru',
  });
});

test.each([
  [{ syncOwner: 'other' }, 'owner_changed'],
  [{ subject: '', text: ' \n' }, 'invalid'],
  [{ targetLanguage: 'de' }, 'invalid'],
  [{ text: 'a'.repeat(12_000) }, 'too_large'],
])('%o is not sent: %s', async (more, code) => {
  // The table holds only the end of the code: `too_large` stands for `mail_translation_too_large`.
  await expect(translateMail(letter(more))).rejects.toMatchObject({ code: `mail_translation_${code}` });
});

test('a failed translation says what the user can do', async () => {
  service.next('POST /v1/mail-translation', refused(503, { error: 'mail_translation_busy' }));
  await expect(translateMail(letter())).rejects.toThrow('Переводчик занят. Попробуйте немного позже.');
  service.next('POST /v1/mail-translation', lost);
  await expect(translateMail(letter())).rejects.toThrow('Переводчик Velmora сейчас недоступен.');
});
