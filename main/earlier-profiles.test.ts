/*
 * Checks that profiles stored in former layouts are converted without losing settings or mistaking
 * old values for new changes. The first two tests pass handwritten profiles to fromEarlierVersion
 * and compare the result. The last one turns a current profile back into the old layout, edits it,
 * converts it and syncs it with a second computer. Agreements store hashes under addresses, so the
 * expected values are built with the same hashOf and refFor that sync uses.
 */
import { expect, test } from 'vitest';
import '../tests/quick-pass-phrases.ts';
import type { MailAccount } from '../shared/accounts/account.ts';
import { DEFAULT_APPEARANCE } from '../shared/appearance/appearance.ts';
import { createSyncComputer } from '../tests/sync-computer.ts';
import { createSyncService } from '../tests/sync-service/sync-service.ts';
import { validateAccount } from './accounts/mail-account.ts';
import { fromEarlierVersion } from './earlier-profiles.ts';
import type { ProfileDocument } from './profile/profile-document.ts';
import { hashOf, NOTHING } from './sync/settings/agreement.ts';
import { refFor } from './sync/settings/stored-settings.ts';

/**
 * The id of the connection at the service. The former shared settings are keyed by it, whereas the
 * converted ones are keyed by the account's id on this computer, such as 'a'.
 */
const ID = '00000000-0000-4000-8000-000000000001';
const linked = (id: string) =>
  validateAccount({
    id,
    provider: 'gmail',
    email: 'anna@gmail.com',
    oauth: { clientId: 'c' },
    cloudConnection: { id: ID, ownerId: 'u', status: 'connected', revision: 1 },
  });
/**
 * A mailbox with its own password and no connection. Its settings were never kept apart, so
 * conversion must leave them as they are.
 */
const own = validateAccount({ id: 'own', provider: 'mailru', email: 'anna@mail.ru', password: 'x' });

test('a profile that kept the settings of connected mailboxes apart loses none of them', () => {
  const [marks, look] = [{ Счета: { emoji: '🧾' } }, { name: 'Работа' }];
  const policy = { mode: 'allow' as const, senders: [], domains: [] };
  // For the connected mailbox the shared entry wins over the local one: the mark on Old gives way
  // to the one on Счета. The image policy of 'a' disappears, because its migration is noted and
  // the shared entries are empty. The empty sender name must survive as a value and not count as
  // missing.
  const former = {
    accounts: [linked('a'), own],
    folderAppearances: { a: { Old: { emoji: '📁' } }, own: marks },
    externalImagePreferences: { a: policy, own: policy },
    sharedFolderAppearances: { ownerId: 'u', entries: { [ID]: marks }, migrated: [ID] },
    sharedExternalImagePreferences: { ownerId: 'u', entries: {}, migrated: [ID] },
    sharedMailboxAppearance: { ownerId: 'u', entries: { [ID]: look } },
    sharedSenderDisplayNames: { ownerId: 'u', entries: { [ID]: '' } },
    sharedPortableAppearance: { ownerId: 'u', preferences: { theme: 'dark' }, migrated: true },
  };
  const now = {
    accounts: former.accounts,
    folderAppearances: { a: marks, own: marks },
    externalImagePreferences: { own: policy },
    mailboxAppearance: { a: look },
    senderDisplayNames: { a: '' },
    appearance: { theme: 'dark' },
  };
  // The same old layout is also placed in a saved profile, which has to be converted along with
  // the open one.
  const opened = fromEarlierVersion({ ...former, savedSyncProfiles: { other: former } });
  expect(opened).toMatchObject({ ...now, savedSyncProfiles: { other: now } });
  // toMatchObject ignores additional members, so leftovers of the old layout need a check of their
  // own.
  expect(Object.keys(opened).filter((name) => name.startsWith('shared'))).toEqual([]);
  // Conversion runs whenever a profile is restored, so a second pass must change nothing.
  expect(fromEarlierVersion(opened)).toEqual(opened);
});

test('what a removed mailbox had and what the service applies are no changes of this computer', () => {
  const rule = {
    id: 'r',
    accountId: 'a',
    from: 'boris',
    subject: '',
    action: 'read',
    enabled: true,
  } as const;
  // An address in an agreement joins the section, the mailbox, the folder and the member with line
  // breaks. The mailbox appears as refFor gives it, not by its local id.
  const markOf = (account: MailAccount) => `folderAppearances\n${refFor(account)}\nWork\ncolor`;
  // Both mailboxes have a mark, but the profile below lists just 'a'. The mark of 'own' therefore
  // belongs to a removed mailbox and has to go; if it stayed in the agreement, its absence would
  // look like a deletion made here.
  const marks = { [markOf(linked('a'))]: 'x', [markOf(own)]: 'x' };
  const applied = {
    appearance: { theme: 'dark' },
    folderAppearances: { [ID]: { Work: { color: '#aabbcc' } } },
  };
  const former = {
    accounts: [linked('a')],
    syncCopiesSeen: ['seal'],
    syncBaselines: { base: NOTHING, settingsBase: { local: marks, remote: marks } },
    workspaceSync: { ownerId: 'u', accounts: { [ID]: 'a' }, applied },
    mailRules: [rule, { ...rule, id: 'own', accountId: 'own' }],
    mailRulesCloudAccounts: { a: ID },
  };
  const opened = fromEarlierVersion(former);
  expect(Object.keys(opened.syncedCopy?.agreed?.settings.local ?? {})).toEqual([markOf(linked('a'))]);
  // What the service applied becomes the agreed remote state: the connection's id turns into the
  // mailbox's address, and the color '#aabbcc' into its hash.
  expect(opened.workspaceSync?.agreed?.remote).toEqual({
    'appearance\ntheme': hashOf('dark'),
    [markOf(linked('a'))]: hashOf('#aabbcc'),
  });
  // The rule of 'own' is left out, since mailRulesCloudAccounts names 'a' alone.
  expect(opened.mailRulesAtService).toEqual([rule]);
});

/** Returns a profile as earlier versions stored it. */
function asBefore({ syncedCopy, ...profile }: ProfileDocument, isSignedOut: boolean): ProfileDocument {
  // Undoes the conversion by moving the agreement back to its former names. Signed out, it lies in
  // syncBaselines and the session has no token; signed in, it lies within sync.auto.
  const { agreed, lineage: syncCopiesSeen, revision, dataGeneration } = syncedCopy ?? {};
  const agreement = { base: agreed?.accounts, settingsBase: agreed?.settings };
  const { auto, token, ...session } = profile.sync ?? {};
  const former = isSignedOut
    ? { sync: session, syncBaselines: { ...agreement, revision, dataGeneration } }
    : { sync: { ...session, token, auto: { ...auto, ...agreement } } };
  // The round trip through JSON drops undefined members, as storing would. On the way, each agreed
  // favorite gets the hash of true as its value, whatever the current layout holds there.
  return JSON.parse(JSON.stringify({ ...profile, ...former, syncCopiesSeen }), (address: string, value) =>
    address.startsWith('railFavoriteAccounts\n') ? hashOf(true) : value,
  );
}

test.each([false, true])(
  'what was changed just before the update reaches the other computer (signed out: %s)',
  async (isSignedOut) => {
    const service = createSyncService();
    const other = validateAccount({ ...own, id: 'other', email: 'home@mail.ru' });
    const first = createSyncComputer(service, { accounts: [own, other], railFavoriteAccounts: ['own'] });
    const second = createSyncComputer(service);
    await first.signIn('register');
    await second.signIn();
    expect(await second.load()).toMatchObject({ railFavoriteAccounts: [expect.any(String)] });

    const before = asBefore(await first.load(), isSignedOut);
    const appearance = { ...DEFAULT_APPEARANCE, theme: 'dark' } as const;
    // Removes a mailbox, clears the favorites and changes the theme before conversion. If the
    // agreement were lost on the way, sync couldn't tell these from values that this computer has
    // yet to receive.
    const changed = { ...before, accounts: [own], railFavoriteAccounts: [], appearance };
    const updated = createSyncComputer(service, fromEarlierVersion(changed));
    if (isSignedOut) await updated.signIn();
    // The updated computer publishes, the second one fetches, and the last round shows whether the
    // second has brought any old value back.
    for (const computer of [updated, second, updated]) await computer.sync();
    for (const { load, trouble } of [updated, second]) {
      expect(await trouble()).toEqual([]);
      expect(await load()).toMatchObject({ railFavoriteAccounts: [], appearance });
    }
    expect((await updated.load()).accounts).toEqual([own]);
  },
);
