import { expect, test } from 'vitest';
import { testDraft } from '../../../tests/test-draft.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { getPackagedStagingOrigin, stagingProfile } from '../service/staging-origin.ts';
import { SYNC_ORIGIN, validateSyncOrigin } from '../service/sync-origin.ts';
import { activateSyncProfile, restoreSyncProfile } from './sync-profiles.ts';
import { restoreSyncState } from './sync-session.ts';

const STAGING = 'https://test.example';
const a = testDraft('a');
const c = testDraft('c');
const old = testDraft('old');
const parkedDrafts = ({ savedSyncProfiles = {} }: ProfileDocument) =>
  Object.values(savedSyncProfiles).flatMap(({ drafts }) => drafts);

test('each sync user of this computer gets their own profile back', () => {
  const session = { email: 'A@b.ru', userId: 'u1' };
  const profile: ProfileDocument = Object.assign(
    { accounts: [], drafts: [a], sync: session },
    { unknown: 1 },
  );
  const signIn = (email: string, userId: string) => {
    activateSyncProfile(profile, { email, userId });
    profile.sync = { email, userId };
  };
  signIn('a@b.ru', 'u1');
  expect(profile).toMatchObject({ drafts: [a], syncProfileOwner: 'u1' });
  signIn('c@d.ru', 'u2');
  expect(profile).toMatchObject({ accounts: [], drafts: [], syncProfileOwner: 'u2' });
  expect(profile).not.toHaveProperty('unknown');
  profile.drafts = [c];
  expect(parkedDrafts(profile)).toEqual([a]);
  signIn('a@b.ru', 'u1');
  expect(profile).toMatchObject({ drafts: [a], unknown: 1, syncProfileOwner: 'u1' });
  expect(Object.keys(profile.savedSyncProfiles ?? {})).toEqual(['user:u2']);
  signIn('a@b.ru', 'u3');
  expect(profile.drafts).toEqual([]);
});

test("a profile stored under an email address is found when the service reports the user's id", () => {
  const profile: ProfileDocument = { accounts: [], sync: { email: 'new@b.ru' }, savedSyncProfiles: {} };
  profile.savedSyncProfiles = { 'a@b.ru': { accounts: [], drafts: [old] } };
  activateSyncProfile(profile, { email: 'a@b.ru', userId: 'u1' });
  expect(profile.drafts).toEqual([old]);
});

test('a stored profile survives any address reported by the service', () => {
  const profile: ProfileDocument = { accounts: [], drafts: [a], sync: { email: '__proto__' } };
  activateSyncProfile(profile, { email: 'c@d.ru', userId: 'u2' });
  expect(parkedDrafts(profile)).toEqual([a]);
  profile.sync = { email: 'c@d.ru', userId: 'u2' };
  activateSyncProfile(profile, { email: '__proto__' });
  expect(profile.drafts).toEqual([a]);
});

const session = { email: 'a@b.ru', token: 't', vaultKey: 'k', credentialVersion: 2 } as const;
const at = (serverUrl: string, more = {}) => ({ ...session, serverUrl, ...more });
const { vaultKey, ...locked } = at(SYNC_ORIGIN, { dataKeyLocked: true });
test.each([
  { stored: at(SYNC_ORIGIN), origin: SYNC_ORIGIN, restored: at(SYNC_ORIGIN) },
  { stored: locked, origin: SYNC_ORIGIN, restored: locked },
  {
    stored: at(STAGING, { credentialVersion: 1, legacyCopy: true }),
    origin: STAGING,
    restored: { serverUrl: STAGING, email: 'a@b.ru' },
  },
  { stored: at(STAGING), origin: SYNC_ORIGIN, restored: { email: 'a@b.ru' } },
  { stored: at(SYNC_ORIGIN), origin: STAGING, restored: {} },
  {
    stored: { email: 'a@b.ru', serverUrl: SYNC_ORIGIN, auto: { passphrase: 'old' } },
    origin: SYNC_ORIGIN,
    restored: { email: 'a@b.ru', serverUrl: SYNC_ORIGIN, legacyPassphrase: 'old' },
  },
])(
  'after a restart a session is restored only if its service accepts it (%#)',
  ({ stored, origin, restored }) => {
    expect(restoreSyncState(stored, origin)).toEqual(restored);
  },
);

test('an origin is accepted only in its canonical form', () => {
  expect(validateSyncOrigin(`${STAGING}/`)).toBe(STAGING);
  const refused = [
    'http://a.ru',
    'https://a.ru:443',
    'https://A.ru',
    'https://a.ru./',
    'https://a.ru/b',
    'https://u@a.ru',
  ];
  for (const origin of [...refused, `https://${'a'.repeat(510)}.ru`]) {
    expect(() => validateSyncOrigin(origin)).toThrow('Укажите HTTPS-адрес сервера синхронизации');
  }
});

test('only a packaged build can use a test service, with a separate profile', () => {
  expect(getPackagedStagingOrigin(false, { origin: STAGING })).toBeUndefined();
  expect(getPackagedStagingOrigin(true, undefined)).toBeUndefined();
  expect(getPackagedStagingOrigin(true, { origin: STAGING })).toBe(STAGING);
  expect(stagingProfile(STAGING).folder).toMatch(/^[0-9a-f]{24}$/);
  for (const origin of [undefined, `${STAGING}/`, SYNC_ORIGIN]) {
    expect(() => getPackagedStagingOrigin(true, { origin })).toThrow('Укажите HTTPS-адрес тестового сервера');
  }
});

test('of a session with another sync service, only the address is kept', () => {
  const sync = { serverUrl: 'https://test.example', email: 'a@b.ru', token: 't', vaultKey: 'k' };
  const restored = restoreSyncProfile({ accounts: [], sync }, SYNC_ORIGIN);
  expect(restored).toEqual({
    accounts: [],
    drafts: [],
    sync: { email: 'a@b.ru' },
    syncProfileOrigin: 'https://test.example',
  });
});
