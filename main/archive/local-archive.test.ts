/*
 * Checks when archives that cannot be read are deleted after an account is removed. Both archives
 * record a removal in one shared list, and the profile lives in memory, so changing the profile
 * before each removal decides what the code under test finds.
 */
import { expect, test } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { openTestArchive } from '../../tests/archive/test-archive.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import type { MailAccess } from '../mail/access/mail-access.ts';
import type { GmailArchiveSource } from './gmail/archive-source.ts';
import { createLocalArchive } from './local-archive.ts';

test('an unreadable archive is kept until the last mailbox is removed', async () => {
  await using imap = await openTestArchive();
  await using gmail = await openTestArchive();
  const account = (id: string) => ({ id, email: `${id}@mail.example` }) as MailAccount;
  const store = createProfileInMemory({
    accounts: [account('a')],
    savedSyncProfiles: { 'user:boris': { accounts: [account('b')] } },
  });
  const removed: string[] = [];
  const { sync } = createLocalArchive({
    ...store,
    current: () => undefined,
    archive: { ...imap.archive, removeUnreadable: async () => void removed.push('imap') },
    gmailArchive: { ...gmail.archive, removeUnreadable: async () => void removed.push('gmail') },
    gmail: {} as GmailArchiveSource,
    remoteMail: {} as MailAccess,
    archiveChanged() {},
  });
  // The profile changes first because the removal reloads it afterwards to see whether a mailbox
  // is left. Here account b, set aside under another user, still counts, so nothing is recorded.
  await store.mutate((profile) => void Object.assign(profile, { accounts: [] }));
  await sync.removeAccount('a');
  expect(removed).toEqual([]);
  await store.mutate((profile) => void delete profile.savedSyncProfiles);
  await sync.removeAccount('b');
  expect(removed).toEqual(['imap', 'gmail']);
});
