/*
 * Fills two test archives with copies of the same folders and checks which copy the combined
 * access reads, lists and changes. A second test checks how the statuses of several downloads are
 * merged into one.
 */
import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import type { MailArchiveStatus } from '../../../shared/archive/operations.ts';
import { openTestArchive, putLetter } from '../../../tests/archive/test-archive.ts';
import { testMessage } from '../../../tests/test-message.ts';
import { combineArchiveStatus } from './combine-archive-status.ts';
import type { MailArchive } from './mail-archive.ts';
import { createMailArchiveAccess } from './mail-archive-access.ts';

const letter = testMessage(1);

/**
 * Adds a folder with one letter. `name` is also the letter's subject, so a test can tell from the
 * subject which archive answered.
 */
async function addFolder(archive: MailArchive, path: string, ready: boolean, name: string) {
  const state = { mailboxId: 'm', uidValidity: '7', backfillTo: 0, failed: [], ready };
  await archive.setFolder('a', path, state);
  await archive.replaceFolders('a', [
    ...((await archive.getFolders('a')) ?? []),
    { path, name, specialUse: null, mailboxId: 'm' },
  ]);
  await putLetter(archive, { ...letter, folder: path, subject: name });
}

test("a Gmail mailbox is read from its new copy, and from the old one for folders that aren't ready", async () => {
  await using imap = await openTestArchive();
  await using gmail = await openTestArchive({ orderByDate: true });
  await addFolder(imap.archive, 'INBOX', true, 'old');
  await addFolder(imap.archive, 'Счета', true, 'old');
  await addFolder(gmail.archive, 'INBOX', true, 'new');
  // This copy is unfinished, so letters of the folder must come from the IMAP archive although
  // Gmail's archive is asked first.
  await addFolder(gmail.archive, 'Счета', false, 'new');
  const access = createMailArchiveAccess({
    imapArchive: imap.archive,
    gmailArchive: gmail.archive,
    isManagedGmail: async (accountId) => accountId === 'a',
  });

  const bill = { ...letter, folder: 'Счета' };
  expect([await access.get(letter), await access.get(bill)]).toMatchObject([
    { subject: 'new' },
    { subject: 'old' },
  ]);
  expect((await access.listPage('a', 'INBOX', '7')).dateOrdered).toBe(true);
  // The list takes the first entry for each path, ready or not, so both names come from the Gmail
  // archive.
  expect((await access.getFolders('a'))?.map(({ name }) => name)).toEqual(['new', 'new']);
  // Both archives hold version 7, so neither copy counts.
  expect(await access.getFolder('a', 'INBOX', '8')).toBeNull();
  expect(await access.listPage('a', 'Корзина', '7')).toEqual({ messages: [], hasMore: false });

  expect(await access.applyMessageChanges([letter, bill], { read: true })).toBe(true);
  expect([await gmail.archive.get(letter), await imap.archive.get(bill)]).toMatchObject([
    { read: true },
    { read: true },
  ]);
  // Only the copy that is read gets the change; the older copy of the same letter stays unread.
  expect(await imap.archive.get(letter)).toMatchObject({ read: false });

  const source = Readable.from([Buffer.from('x')]);
  const homeless = { ...letter, folder: 'Корзина' };
  expect(await access.put(homeless, homeless, source)).toBe(false);
  // No archive has this folder, so nobody would consume the source. It must be closed all the
  // same.
  expect(source.destroyed).toBe(true);

  // With the first archive closed, the lookup must fall through to the old copy instead of
  // failing.
  await gmail.archive.close();
  expect(await access.get(letter)).toMatchObject({ subject: 'old' });
});

test('the settings show one status for all downloads', () => {
  const status: MailArchiveStatus = {
    enabled: true,
    running: true,
    paused: false,
    diskLow: false,
    totalBytes: 5,
    freeBytes: 100,
    minFreeBytes: 10,
    accounts: [{ accountId: 'a', storedBytes: 5, downloaded: 1, folders: 1, completedFolders: 1 }],
  };
  const other = { ...status, running: false, diskLow: true, freeBytes: null, minFreeBytes: 20, accounts: [] };
  // A single status is returned as the same object, not as a copy.
  expect(combineArchiveStatus([status])).toBe(status);
  // Total sizes are added (5 + 5) and the larger minimum of 10 and 20 wins. An unknown free size
  // doesn't replace the known 100.
  expect(combineArchiveStatus([status, other])).toEqual({
    ...status,
    diskLow: true,
    totalBytes: 10,
    minFreeBytes: 20,
  });
  // One unknown size makes the sum unknown.
  expect(combineArchiveStatus([status, { ...other, totalBytes: null }]).totalBytes).toBeNull();
});
