/*
 * Checks that removing an account clears its data from the profile, its tokens and its local
 * copies, and that some accounts can't be removed yet. createRemoval replaces the disk with a set
 * of ids and a lock, so a test can make a deletion fail and let it succeed later.
 */
import { expect, test } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { createAccountRemoval } from './account-removal.ts';

/**
 * The cast allows accounts with only the fields that matter for a removal.
 */
const account = (id: string, more = {}) => ({ id, email: `${id}@mail.example`, ...more }) as MailAccount;

function createRemoval(profile: object) {
  const store = createProfileInMemory(profile as Partial<ProfileDocument>);
  const copies = new Set(['a', 'b']);
  const disk = { locked: false };
  const localCopies = {
    async removeAccount(id: string) {
      // Stands for a file in use. The id stays in copies, as the files would stay on disk.
      if (disk.locked) throw new Error('EBUSY');
      copies.delete(id);
    },
  };
  const forgotten: string[] = [];
  const signIns = [{ forget: (id: string) => void forgotten.push(id) }];
  const schedule = ({ scheduledMail = [] }: ProfileDocument) => scheduledMail;
  const removal = createAccountRemoval({ ...store, signIns, localCopies: [localCopies], schedule });
  return { ...removal, ...removal.operations, store, copies, disk, forgotten };
}

test('all data of a removed account is deleted, locked files later', async () => {
  const groupId = '0b1c2d3e-0000-4000-8000-00000000000a';
  const group = { id: groupId, name: 'Работа', parentId: null };
  const of = (accountId: string) => ({ accountId });
  const { removeAccount, clearRemovedArchives, store, copies, disk, forgotten } = createRemoval({
    accounts: [account('a'), account('b')],
    drafts: [of('a'), of('b')],
    mailMutations: [of('b'), of('a')],
    mailMutationFailure: of('a'),
    scheduledMail: [{ accountId: 'a', status: 'pending' }],
    mailFolderCatalogs: { a: {}, b: {} },
    folderAppearances: { a: {} },
    accountGroups: [{ ...group, accountIds: ['a', 'b'] }],
  });
  disk.locked = true;
  // Resolves despite the locked files: the account is gone for the user, and only the cleanup
  // waits.
  await removeAccount('a');
  // A letter still 'pending' is deleted with its account and doesn't block the removal. 'a' now
  // waits in archivePendingRemovals.
  expect(await store.load()).toEqual({
    accounts: [account('b')],
    drafts: [of('b')],
    mailMutations: [of('b')],
    scheduledMail: [],
    mailFolderCatalogs: { b: {} },
    folderAppearances: {},
    accountGroups: [{ ...group, accountIds: ['b'] }],
    archivePendingRemovals: ['a'],
  });
  expect(forgotten).toEqual(['a']);

  disk.locked = false;
  // Removes 'b' while the cleanup for 'a' may still be running. The call after it picks up
  // whatever that run no longer saw.
  await Promise.all([clearRemovedArchives(), removeAccount('b')]);
  await clearRemovedArchives();
  expect([...copies]).toEqual([]);
  expect(await store.load()).toMatchObject({ accounts: [], archivePendingRemovals: [] });
});

// Two states forbid a removal: a live sync connection and a letter being sent at this moment.
test.each([
  {
    profile: {
      accounts: [account('a', { cloudConnection: { id: 'c', ownerId: 'o', status: 'connected' } })],
      sync: { token: 't', userId: 'o' },
    },
    text: 'Отключите этот ящик в настройках Velmora Sync.',
  },
  {
    profile: { accounts: [account('a')], scheduledMail: [{ accountId: 'a', status: 'sending' }] },
    text: 'С этого аккаунта сейчас отправляется письмо.',
  },
])('"$text" keeps the account', async ({ profile, text }) => {
  const { removeAccount, store, copies } = createRemoval(profile);
  await expect(removeAccount('a')).rejects.toThrow(text);
  // The refusal comes before the first change, so the whole profile is as it was.
  expect(await store.load()).toEqual(profile);
  expect(copies.has('a')).toBe(true);
});

// Either is enough for a release: the connection has ended, or the profile isn't signed in to the
// sync, even if the status still says 'connected'.
test.each([
  { status: 'disconnected', sync: { token: 't', userId: 'o' } },
  { status: 'connected', sync: {} },
])('a released mailbox can be removed: $status, $sync', async ({ status, sync }) => {
  const accounts = [account('a', { cloudConnection: { id: 'c', ownerId: 'o', status } })];
  const { removeAccount, store } = createRemoval({ accounts, sync });
  await removeAccount('a');
  expect((await store.load()).accounts).toEqual([]);
});
