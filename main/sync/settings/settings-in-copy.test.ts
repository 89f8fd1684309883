/*
 * Carries settings between two simulated computers and checks what arrives, what stays and what is
 * refused. Profiles are captured into the portable form, which names mailboxes by a hash of their
 * address, and then applied to a profile where the same addresses have other ids. The first two
 * tests do this with random profiles, the last two with small fixed ones. Applying changes the
 * target profile in place, so expected values are taken beforehand or written out.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { randomSettings } from '../../../tests/random-settings.ts';
import { validateAccount } from '../../accounts/mail-account.ts';
import { copyJson } from '../../kit/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { applySyncSettings, captureSyncSettings, normalizeSyncSettings } from './settings-in-copy.ts';

/**
 * The position gives the id, so computer b has b0, b1 and b2. Tests that share only the first two
 * addresses make b2 the mailbox that the copy doesn't know.
 */
const ADDRESSES = ['anna@mail.ru', 'work@mail.ru', 'Home@mail.ru'];
/** The same mailboxes have other ids on another computer. */
const accountsOf = (computer: string, addresses = ADDRESSES) =>
  addresses.map((email, index) =>
    validateAccount({ id: `${computer}${index}`, provider: 'mailru', email, password: 'x' }),
  );
/**
 * The random settings get the ids of these very accounts, so that they refer to mailboxes the
 * profile has.
 */
const profiles = (computer: string, addresses?: string[]) => {
  const accounts = accountsOf(computer, addresses);
  return randomSettings(accounts.map(({ id }) => id)).map(
    (settings): ProfileDocument => ({ accounts, ...settings }),
  );
};

test('settings are the same on another computer, and after being sent back', () => {
  fc.assert(
    fc.property(profiles('a'), profiles('b'), (here, there) => {
      const sent = captureSyncSettings(here);
      // The accounts of the sender are needed because references to other mailboxes can't be
      // translated.
      expect(normalizeSyncSettings(JSON.parse(JSON.stringify(sent)), here.accounts)).toEqual(sent);
      // A section missing from the sent settings is skipped when applying, so the target may keep
      // its own. Hence the comparison below allows additional sections.
      applySyncSettings(there, sent, here.accounts);
      // A computer that has only remembered recipients sends no section.
      expect({ composePreferences: [], ...captureSyncSettings(there) }).toMatchObject(sent);

      // A copy is used because applying writes into the profile it gets.
      const again = copyJson(here);
      applySyncSettings(again, sent, here.accounts);
      expect(captureSyncSettings(again)).toEqual(sent);
    }),
    { numRuns: 300 },
  );
});

test("incoming settings don't affect accounts that only this computer has", () => {
  const shared = ADDRESSES.slice(0, 2);
  // Skips b0 and b1, whose addresses are shared, and takes b2.
  const [, , own = ''] = accountsOf('b').map(({ id }) => id);
  // Collects what refers to the local mailbox. Groups are reduced to sorted ids, because their
  // other members and their order may change with the incoming settings.
  const ofOwn = (profile: ProfileDocument) => {
    const { mailSignatures, accountGroups = [], savedSearches = [], mailRules = [] } = profile;
    const signature = mailSignatures?.accounts[own];
    return {
      pictures: profile.externalImagePreferences?.[own],
      folders: profile.folderAppearances?.[own],
      notified: profile.notificationPreferences?.accountIds.includes(own) ?? false,
      favorite: profile.railFavoriteAccounts?.includes(own) ?? false,
      compose: profile.composePreferences?.find(({ accountId }) => accountId === own),
      configured: profile.configuredComposeAccounts?.includes(own) ?? false,
      signature,
      template: mailSignatures?.templates.find(({ id }) => id === signature?.templateId)?.id,
      groups: accountGroups
        .filter(({ accountIds }) => accountIds.includes(own))
        .map(({ id }) => id)
        .sort(),
      searches: savedSearches.filter(({ criteria }) => criteria.accountId === own).length,
      rules: mailRules.filter(({ accountId }) => accountId === own).length,
    };
  };
  fc.assert(
    fc.property(profiles('a', shared), profiles('b'), (here, there) => {
      const incoming = captureSyncSettings(here);
      // An incoming rule or search replaces the one with the same id, even of another mailbox.
      delete incoming.mailRules;
      delete incoming.savedSearches;
      const before = ofOwn(there);
      applySyncSettings(there, incoming, here.accounts);
      expect(ofOwn(there)).toEqual(before);
      // Without rules the result is undefined, which is fine too. Only a rule for an account that
      // isn't in the profile gives false.
      expect(
        there.mailRules?.every(({ accountId }) => there.accounts.some(({ id }) => id === accountId)),
      ).not.toBe(false);
    }),
    { numRuns: 300 },
  );
});

test('a deleted group is kept if it contains an account that only this computer has', () => {
  // Takes one digit, since a longer number would make the last part of the id too long.
  const id = (number: number) => `00000000-0000-4000-8000-00000000000${number}`;
  const group = (number: number, parent: number | null, accountIds: string[]) => ({
    id: id(number),
    name: `Группа ${number}`,
    parentId: parent === null ? null : id(parent),
    accountIds,
  });
  const template = {
    id: id(9),
    name: 'Подпись',
    blocks: [{ type: 'text', text: 'Пока', style: 'normal' } as const],
  };
  const profile: ProfileDocument = {
    accounts: accountsOf('b'),
    accountGroups: [
      group(1, null, ['b0']),
      group(2, 1, ['b2']),
      group(3, null, ['b1']),
      group(4, null, ['b1', 'b2']),
    ],
    mailSignatures: {
      templates: [template],
      accounts: {},
      groups: { [id(2)]: id(9), [id(3)]: id(9), [id(4)]: id(9) },
    },
  };
  // Deleting needs sections that are present but empty, as an absent one would leave the profile
  // as it is.
  const empty = { templates: [], accounts: {}, groups: {} };
  applySyncSettings(
    profile,
    { accountGroups: [], mailSignatures: empty },
    accountsOf('a', ADDRESSES.slice(0, 2)),
  );
  // Groups 2 and 4 contain b2 and stay, and group 1 stays as the parent of 2. The shared b0 and b1
  // leave their groups, which empties 1 and removes 3.
  expect(profile.accountGroups).toEqual([group(1, null, []), group(2, 1, ['b2']), group(4, null, ['b2'])]);
  // Group 4 also had the shared b1, so its signature follows the copy and goes. Group 2 had only
  // b2 and keeps its choice, and with it the template.
  expect(profile.mailSignatures).toEqual({ templates: [template], accounts: {}, groups: { [id(2)]: id(9) } });
});

test('settings beyond the limits of a profile are refused', () => {
  const accounts = accountsOf('b');
  // Two characters of the account id or '00' plus ten digits fill the last part of the id, so the
  // local search and the incoming ones never replace each other.
  const searches = (count: number, criteria: { accountId?: string }) =>
    Array.from({ length: count }, (_, index) => ({
      id: `00000000-0000-4000-8000-${criteria.accountId ?? '00'}${String(index).padStart(10, '0')}`,
      name: `Поиск ${index}`,
      criteria: { folder: 'INBOX', query: 'счёт', ...criteria },
    }));
  // This search belongs to b2, which isn't shared, so it stays and makes 31 with the 30 incoming
  // ones.
  const profile: ProfileDocument = { accounts, savedSearches: searches(1, { accountId: 'b2' }) };
  const shared = accountsOf('a', ADDRESSES.slice(0, 2));
  expect(() => applySyncSettings(profile, { savedSearches: searches(30, {}) }, shared)).toThrow(
    'При объединении получилось больше 30 сохранённых поисков.',
  );
  expect(() => normalizeSyncSettings([], accounts)).toThrow(
    'Серверная копия содержит некорректные настройки.',
  );
});
