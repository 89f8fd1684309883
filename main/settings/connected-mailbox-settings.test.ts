import { expect, test } from 'vitest';
import { validateAccount } from '../accounts/mail-account.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import {
  accountFolderAppearances,
  cleanFolderAppearances,
  writeFolderAppearances,
} from './folder-appearances.ts';
import { accountImagePolicy, writeExternalImagePreferences } from './image-policies.ts';
import { accountRefs, folderAppearanceScope } from './mailbox-scope.ts';
import { effectiveAppearance, writePortableAppearance } from './portable-appearance.ts';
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
  { name: 'one copy', accounts: [linked('a')], refs: ['a'], scoped: ['a'] },
  { name: 'two connected copies', accounts: [linked('a'), linked('b')], refs: [], scoped: [] },
  {
    name: 'a disconnected copy beside it',
    accounts: [linked('a'), linked('b', { status: 'disconnected' })],
    refs: ['a'],
    scoped: ['a'],
  },
  { name: "another user's mailbox", accounts: [linked('a', { ownerId: 'other' })], refs: [], scoped: [] },
])('settings are shared for $name: $scoped', ({ accounts, refs, scoped }) => {
  const profile = { accounts, sync };
  expect([...accountRefs(profile).keys()]).toEqual(refs);
  expect(accounts.map(({ id }) => id).filter((id) => folderAppearanceScope(profile, id))).toEqual(scoped);
});

test("shared folder badges replace the account's own, and a removal is passed to other devices", () => {
  const profile: ProfileDocument = {
    accounts: [linked('a'), own],
    sync,
    folderAppearances: { a: { Old: { emoji: '📁' } } },
  };
  expect(accountFolderAppearances(profile, 'a')).toEqual({ Old: { emoji: '📁' } });
  writeFolderAppearances(profile, 'a', {}, ['Old']);
  expect(profile.sharedFolderAppearances?.entries[ID]).toEqual({ Old: {} });
  expect(cleanFolderAppearances(accountFolderAppearances(profile, 'a'))).toEqual({});

  writeFolderAppearances(profile, 'own', { Дом: { color: '#aabbcc' } }, ['Old']);
  expect(profile.folderAppearances).toMatchObject({ own: { Дом: { color: '#aabbcc' } } });
  writeFolderAppearances(profile, 'own', {});
  expect(profile.folderAppearances).not.toHaveProperty('own');
});

test('stored folder badges are validated one by one', () => {
  const stored = { A: { color: '#AABBCC' }, B: { color: 'red' }, 'C\n': { emoji: '📁' }, D: {}, E: null };
  expect(cleanFolderAppearances(stored)).toEqual({ A: { color: '#aabbcc' } });
  expect(cleanFolderAppearances(stored, true)).toEqual({ A: { color: '#aabbcc' }, D: {} });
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
  profile.sharedExternalImagePreferences = { ownerId: 'u', entries: {}, migrated: [ID] };
  expect(accountImagePolicy(profile, 'a')).toBeUndefined();
});

test('only a name chosen by the user is the sender name', () => {
  const names = (displayName: string, shared = {}) =>
    senderNamesForAccounts({ accounts: [linked('a', {}, { displayName })], sync, ...shared });
  expect(names('anna')).toEqual({});
  expect(names('Анна')).toEqual({ a: 'Анна' });
  expect(names('Анна', { sharedSenderDisplayNames: { ownerId: 'u', entries: { [ID]: ' ' } } })).toEqual({
    a: '',
  });
  expect(names('Анна', { sync: { ...sync, dataKeyLocked: true } })).toEqual({});
});

test("the page's initial appearance never replaces a chosen one", () => {
  const profile: ProfileDocument = { accounts: [], sync };
  expect(writePortableAppearance(profile, { theme: 'light' }, true).theme).toBe('light');
  expect(effectiveAppearance(profile)).toBeUndefined();
  writePortableAppearance(profile, { theme: 'dark', accent: 'no such' }, true);
  expect(profile).not.toHaveProperty('sharedPortableAppearance');
  expect(writePortableAppearance(profile, { theme: 'gray' }, true)).toMatchObject({
    theme: 'dark',
    accent: 'blue',
  });
  writePortableAppearance(profile, { focus: true });
  expect(profile.sharedPortableAppearance).toEqual({
    ownerId: 'u',
    preferences: { focus: true },
    migrated: false,
  });

  profile.sharedPortableAppearance = { ownerId: 'u', preferences: { theme: 'cosmos' }, migrated: true };
  expect(effectiveAppearance(profile)).toMatchObject({ theme: 'cosmos', focus: true });
  profile.sync = { ...sync, userId: 'other' };
  expect(effectiveAppearance(profile)).toMatchObject({ theme: 'dark' });
});
