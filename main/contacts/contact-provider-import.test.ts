import { afterEach, beforeEach, expect, test } from 'vitest';
import { createProfileInMemory, type ProfileInMemory } from '../../tests/profile-in-memory.ts';
import { altered, refused, unreachable } from '../../tests/stand-ins/plays.ts';
import { contactAttempts, providerContacts } from '../../tests/sync-service/contact-import.ts';
import { createSyncService, type SyncService } from '../../tests/sync-service/sync-service.ts';
import type { User } from '../../tests/sync-service/users.ts';
import { createDesktopContactProviderImport } from './contact-provider-import.ts';

const START = 'POST /v1/contacts/import/start';
const ATTEMPT = 'GET /v1/contacts/import/attempts/{id}';
const failure = (code: string) => expect.objectContaining({ code: `contacts_provider_${code}` });

let service: SyncService;
let user: User;
let profile: ProfileInMemory;
let opened: string[];
let importing: ReturnType<typeof createDesktopContactProviderImport>;
let openExternal: (address: string) => Promise<void>;

beforeEach(() => {
  service = createSyncService();
  user = service.addUser({ email: 'anna@example.org', credential: 'x'.repeat(43) });
  const { token } = service.openSession(user);
  const sync = { serverUrl: service.origin, token, userId: user.id, credentialVersion: 2 as const };
  profile = createProfileInMemory({ sync });
  opened = [];
  openExternal = async (address) => void opened.push(address);
  importing = createDesktopContactProviderImport({
    load: profile.load,
    origin: service.origin,
    fetchImpl: service.fetch,
    openExternal: (address) => openExternal(address),
  });
});
afterEach(() => expect(service.malformed).toEqual([]));

const start = () => importing.startAddressBookProviderImport({ syncOwner: user.id, provider: 'google' });
const poll = (id: string) => importing.getAddressBookProviderImport({ syncOwner: user.id, id });
const signOut = () => profile.mutate((document) => void delete document.sync);
/** The program removes attempts without waiting for the answer. */
const everythingIsRemoved = () => expect.poll(() => contactAttempts(user).size).toBe(0);

test('contacts are imported after consent in the browser, and the attempt is deleted', async () => {
  const contacts = [{ name: ' Борис ', email: 'boris@example.org' }];
  providerContacts(user).google = { contacts, skipped: 1, duplicates: 2 };
  expect(await importing.getAddressBookImportProviders()).toEqual({ providers: ['google', 'microsoft'] });
  const { id } = await start();
  expect(await poll(id)).toEqual({ status: 'pending' });
  service.answerSignInPage(opened[0] ?? '');
  expect(await poll(id)).toEqual({
    status: 'ready',
    preview: { contacts: [{ name: 'Борис', email: 'boris@example.org' }], skipped: 1, duplicates: 2 },
  });
  await everythingIsRemoved();
});

test('refused, expired and cancelled attempts leave no data at the service', async () => {
  const denied = await start();
  service.answerSignInPage(opened[0] ?? '', false);
  expect(await poll(denied.id)).toEqual({ status: 'denied' });
  const late = await start();
  service.advance(11 * 60_000);
  expect(await poll(late.id)).toEqual({ status: 'expired' });
  const { id } = await start();
  await importing.cancelAddressBookProviderImport({ syncOwner: user.id, id });
  await everythingIsRemoved();
});

const google = 'https://accounts.google.com';
test.each([
  `${google}.example.org/o/oauth2/v2/auth`,
  `http://accounts.google.com/o/oauth2/v2/auth`,
  `https://anna@accounts.google.com/o/oauth2/v2/auth`,
  `${google}/o/oauth2/v2/auth#x`,
  `${google}/logout`,
  `${google}/o/oauth2/v2/auth?${'x'.repeat(8_192)}`,
  42,
])('the address %.60s from the service is not opened', async (authorizeUrl) => {
  service.next(START, altered({ authorizeUrl }));
  await expect(start()).rejects.toEqual(failure('unavailable'));
  expect(opened).toEqual([]);
  await everythingIsRemoved();
});

test('a browser that does not open ends the attempt', async () => {
  openExternal = () => Promise.reject(new Error('no browser'));
  await expect(start()).rejects.toEqual(failure('browser_unavailable'));
  await everythingIsRemoved();
});

test('an answer for one user never reaches the next', async () => {
  const { id } = await start();
  const reply = service.hold(ATTEMPT);
  const polled = poll(id);
  await reply.done;
  await signOut();
  reply.release();
  await expect(polled).rejects.toEqual(failure('owner_changed'));
  expect(await importing.getAddressBookImportProviders()).toEqual({ providers: [] });
  openExternal = signOut;
  await expect(start()).rejects.toEqual(failure('owner_changed'));
});

test.each([
  { reply: refused(401), code: 'session_expired' },
  { reply: refused(429), code: 'rate_limited' },
  { reply: refused(403, { error: 'contacts_provider_service_disabled' }), code: 'service_disabled' },
  { reply: refused(400, { error: 'contacts_provider_session_expired' }), code: 'unavailable' },
  { reply: unreachable(), code: 'unavailable' },
  { reply: refused(200, { status: 'ready', preview: { contacts: [] } }), code: 'unavailable' },
  {
    reply: refused(200, {
      status: 'ready',
      preview: { contacts: [{ name: '', email: 'кто-то' }], skipped: 0, duplicates: 0 },
    }),
    code: 'unavailable',
  },
])('a failed poll says $code', async ({ reply, code }) => {
  const { id } = await start();
  service.next(ATTEMPT, reply);
  await expect(poll(id)).rejects.toEqual(failure(code));
  expect(contactAttempts(user).size).toBe(1);
});

test('a service without this feature offers no provider', async () => {
  service.next('GET /v1/contacts/import/providers', refused(404));
  expect(await importing.getAddressBookImportProviders()).toEqual({ providers: [] });
});
