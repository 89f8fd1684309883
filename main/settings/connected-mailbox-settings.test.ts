import { expect, test } from 'vitest';
import { validateAccount } from '../accounts/mail-account.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { cleanFolderAppearances, writeFolderAppearances } from './folder-appearances.ts';
import { accountImagePolicy, writeExternalImagePreferences } from './image-policies.ts';
import { accountRefs } from './mailbox-scope.ts';
import { writePortableAppearance } from './portable-appearance.ts';
import { senderNamesForAccounts } from './sender-names.ts';

const ID = '00000000-0000-4000-8000-000000000001';
const linked = (id: string, connection = {}, more = {}) =>
  validateAccount({
    id,
    provider: 'gmail',
    email: 'anna@gmail.com',
    oauth: { clientId: 'c' },
    cloudConnection: { id: ID, ownerId: 'u', status: 'connected', revision: 1, ...connection },
    ...more,
  });
const own = validateAccount({ id: 'own', provider: 'mailru', email: 'anna@mail.ru', password: 'x' });
const sync = { email: 'a@b.ru', userId: 'u', token: 't', vaultKey: 'k', credentialVersion: 2 } as const;

test.each([
  { name: 'one copy', accounts: [linked('a')], refs: ['a'] },
  { name: 'two connected copies', accounts: [linked('a'), linked('b')], refs: [] },
  {
    name: 'a disconnected copy beside it',
    accounts: [linked('a'), linked('b', { status: 'disconnected' })],
    refs: ['a'],
  },
  { name: "another user's mailbox", accounts: [linked('a', { ownerId: 'other' })], refs: [] },
])('settings are shared for $name: $refs', ({ accounts, refs }) => {
  expect([...accountRefs({ accounts, sync }).keys()]).toEqual(refs);
});

test('stored folder badges are validated one by one, and an account without any has no entry', () => {
  const stored = { A: { color: '#AABBCC' }, B: { color: 'red' }, 'C\n': { emoji: '📁' }, D: {}, E: null };
  expect(cleanFolderAppearances(stored)).toEqual({ A: { color: '#aabbcc' } });

  const profile: ProfileDocument = { accounts: [own] };
  writeFolderAppearances(profile, 'own', { Дом: { color: '#aabbcc' } });
  expect(profile.folderAppearances).toEqual({ own: { Дом: { color: '#aabbcc' } } });
  writeFolderAppearances(profile, 'own', {});
  expect(profile.folderAppearances).toEqual({});
});

test('a connected mailbox of another user blocks external images and gives the reason', () => {
  const allow = { mode: 'allow' as const, senders: [], domains: [] };
  const account = linked('a');
  const profile: ProfileDocument = { accounts: [account, own], externalImagePreferences: { a: allow } };
  expect(accountImagePolicy(profile, 'a')).toBeUndefined();
  expect(() => writeExternalImagePreferences(profile, account, allow)).toThrow('Войдите в Velmora Sync');
  writeExternalImagePreferences(profile, own, allow);
  expect(accountImagePolicy(profile, 'own')).toEqual(allow);

  profile.sync = sync;
  expect(accountImagePolicy(profile, 'a')).toEqual(allow);
});

test('only a name chosen by the user is the sender name', () => {
  const names = (displayName: string, more = {}) =>
    senderNamesForAccounts({ accounts: [linked('a', {}, { displayName })], sync, ...more });
  expect(names('anna')).toEqual({});
  expect(names('Анна')).toEqual({ a: 'Анна' });
  expect(names('Анна', { senderDisplayNames: { a: ' ' } })).toEqual({ a: '' });
  expect(names('Анна', { sync: { ...sync, dataKeyLocked: true } })).toEqual({});
});

test("the page's initial appearance never replaces a chosen one", () => {
  const profile: ProfileDocument = { accounts: [], sync };
  expect(writePortableAppearance(profile, { theme: 'light' }, true).theme).toBe('light');
  expect(profile.appearance).toBeUndefined();
  writePortableAppearance(profile, { theme: 'dark', accent: 'no such' }, true);
  expect(writePortableAppearance(profile, { theme: 'gray' }, true)).toMatchObject({
    theme: 'dark',
    accent: 'blue',
  });
  writePortableAppearance(profile, { focus: true });
  expect(profile.appearance).toMatchObject({ theme: 'dark', focus: true });
});
