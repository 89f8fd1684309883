/*
 * Checks what an archive does with letters that it already holds: paging, searching, matching with
 * the server's list, finding copies and deleting. Each test opens an archive of its own, fills it,
 * changes it and then reads it back through listings, single reads or counts. Tests that delete
 * letters may also count the message files, because a letter consists of both a record and a file.
 * `await using` disposes of the archive when the test ends, even after a failed expectation, so
 * the tests share no stored state.
 */
import { expect, test } from 'vitest';
import { openTestArchive, putLetter } from '../../../tests/archive/test-archive.ts';
import { testMessage } from '../../../tests/test-message.ts';
import type { MailArchive } from './mail-archive.ts';

/**
 * Account, folder and UIDVALIDITY, spread as the leading arguments of many calls. Letters from
 * `testMessage` belong here unless a test overrides these fields.
 */
const folder = ['a', 'INBOX', '7'] as const;

/**
 * Reads one page of the default size and ignores `hasMore`, so it suits tests that end with a few
 * letters.
 */
async function listedUids(archive: MailArchive): Promise<number[]> {
  const { messages } = await archive.listPage(...folder);
  return messages.map(({ uid }) => uid);
}

test('paging lists every message from the newest to the oldest', async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  // The letters arrive in ascending order, so the reversed listing must come from the archive. 2
  // ** 32 - 1 is the highest UID accepted; the last test shows that 2 ** 32 is refused.
  for (const uid of [1, 2, 4, 9, 2 ** 32 - 1]) await putLetter(archive, testMessage(uid));
  const first = await archive.listPage(...folder, { limit: 3 });
  expect(first).toMatchObject({ messages: [{ uid: 2 ** 32 - 1 }, { uid: 9 }, { uid: 4 }], hasMore: true });
  // `beforeUid` is exclusive: 4 ended the first page, so this one starts at 2. It is full with two
  // letters, yet `hasMore` must be false because nothing is left below 1.
  const second = await archive.listPage(...folder, { limit: 2, beforeUid: 4 });
  expect(second).toEqual({ messages: [testMessage(2), testMessage(1)], hasMore: false });
  expect(await archive.listPage('a', 'INBOX', '8')).toEqual({ messages: [], hasMore: false });

  const matches = async (summary: { uid: number; searchSnippet?: string }) => {
    summary.searchSnippet = 'found';
    return summary.uid % 2 === 1;
  };
  // The filter accepts odd UIDs, so the page skips 4 and 2 and fills up with 2 ** 32 - 1 and 9.
  // The matching letter 1 is still below them, hence `hasMore`.
  const found = await archive.listPage(...folder, { limit: 2, matches });
  expect(found).toMatchObject({ messages: [{ searchSnippet: 'found' }, { uid: 9 }], hasMore: true });
  // The snippet that `matches` wrote into the summary reaches the page, but not the stored letter.
  expect(await archive.get(testMessage(9))).toEqual(testMessage(9));
});

test('the Gmail archive lists letters by date, and by UID for equal dates', async () => {
  await using test = await openTestArchive({ orderByDate: true });
  const { archive } = test;
  // Letters 1 and 3 share a date, so the higher UID comes first. Letter 4 has no readable date and
  // goes after all the others.
  const dates = ['2026-01-03T00:00:00Z', '2026-01-01T00:00:00Z', '2026-01-03T00:00:00Z', 'not a date'];
  for (const [index, date] of dates.entries()) await putLetter(archive, testMessage(index + 1, { date }));

  const uids: number[] = [];
  let place: { beforeUid?: number; beforeDate?: string } = {};
  // With one letter to a page, each step has to continue from the last letter's date and UID
  // together. The date alone couldn't separate 3 from 1.
  for (let hasMore = true; hasMore; ) {
    const page = await archive.listPage(...folder, { limit: 1, ...place });
    hasMore = page.hasMore;
    expect(page.dateOrdered).toBe(true);
    for (const { uid, date } of page.messages) {
      uids.push(uid);
      place = { beforeUid: uid, beforeDate: date };
    }
  }
  expect(uids).toEqual([3, 1, 2, 4]);
  // Without a date, the position is still that of letter 1 in the date order, so 2 and 4 follow
  // it. By UID alone, nothing would be below 1.
  expect((await archive.listPage(...folder, { beforeUid: 1 })).messages).toHaveLength(2);

  await archive.patch(testMessage(4), { date: '2026-02-01T00:00:00Z' });
  expect(await listedUids(archive)).toEqual([4, 3, 1, 2]);
});

test('a text search returns the match in each letter, whatever its size', async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  const uids = Array.from({ length: 12 }, (_, index) => index + 1);
  const text = (uid: number) => `Subject: x\r\n\r\n${uid % 3 ? 'Счёт' : 'Договор'} ${uid}\r\n`;
  // About 110,000 bytes in UTF-8. Letters with even UIDs get it, so of the four matches 3 and 9
  // are small, while 6 and 12 are large.
  const filler = 'и так далее\r\n'.repeat(5_000);
  for (const uid of uids) await putLetter(archive, testMessage(uid), text(uid) + (uid % 2 ? '' : filler));
  // Letter 99 was never stored and gives null, unlike a stored letter without a match. The
  // lower-case query must also find the capitalised word.
  const refs = [...uids, 99].map((uid) => testMessage(uid));
  const expected = uids.map((uid) => (uid % 3 ? '' : expect.stringContaining(`Договор ${uid}`)));
  expect(await archive.searchTexts(refs, 'договор')).toEqual([...expected, null]);
});

test('stored letters match the server after a range was read again', async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  for (const uid of [4, 5, 7, 9]) await putLetter(archive, testMessage(uid, { preview: 'Здравствуйте' }));
  const seen = [
    { uid: 5, flags: ['\\Seen'], read: true },
    { uid: 9, read: false },
  ];
  // The range from 5 to 9 holds 5, 7 and 9. Marking 5 as read and deleting the unseen 7 make two
  // changes, and 9 adds none. Letter 4 is outside the range and stays.
  expect(await archive.reconcile(...folder, 5, 9, seen)).toEqual({ changes: 2, damaged: [] });
  expect(await archive.reconcile(...folder, 5, 9, seen)).toMatchObject({ changes: 0 });
  expect(await listedUids(archive)).toEqual([9, 5, 4]);
  // The server's fields are merged into the stored summary, so the preview survives.
  expect(await archive.get(testMessage(5))).toMatchObject({ read: true, preview: 'Здравствуйте' });
  expect(await test.messageFiles()).toHaveLength(3);

  await expect(archive.reconcile(...folder, 5, 9, [{ uid: 4 }])).rejects.toThrow(
    'вне проверенного диапазона',
  );
  expect(await archive.reconcile('', '', 'x', 2, 1, [])).toMatchObject({ changes: 0 });
  // Letter 6 isn't stored and is passed over. The result tells whether anything changed: the first
  // call marks 4 as read, the second finds nothing to do, and the call without changes deletes 4
  // and 5.
  const refs = [testMessage(4), testMessage(5), testMessage(6)];
  expect(await archive.applyMessageChanges(refs, { read: true })).toBe(true);
  expect(await archive.applyMessageChanges(refs, { read: true })).toBe(false);
  expect(await archive.applyMessageChanges(refs)).toBe(true);
  expect(await listedUids(archive)).toEqual([9]);
});

test('a stored letter is found in another folder or version only if it is the same letter', async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  const fields = { folder: 'Новая', uidValidity: '8', size: 900 };
  const [own, labelled] = [testMessage(1, { size: 900 }), testMessage(2, { emailId: '77' })];
  for (const letter of [own, labelled]) await putLetter(archive, letter);
  const others = [
    { subject: 'Счёт' },
    { from: { name: 'Борис', address: 'vera@velmora.test' } },
    { size: 901 },
  ];
  // The first request matches by its content fields and the second by `emailId`, although its UID
  // is 3 and not 2. Each of the other three differs from `own` in one field, which is enough to
  // refuse the match.
  expect(
    await archive.findCopies('a', [
      testMessage(1, { ...fields, uid: 5 }),
      testMessage(3, { ...fields, emailId: '77' }),
      ...others.map((other) => testMessage(1, { ...fields, ...other })),
    ]),
  ).toEqual([own, labelled, null, null, null]);
  expect(await archive.findCopies('b', [own])).toEqual([null]);

  // Some senders give two letters of one second the same id.
  expect(await archive.findCopies('a', [own])).toEqual([null]);
  // Now two stored letters with different texts fit the same request, so neither may be taken as
  // the copy. Before this, the same request found `own`.
  await putLetter(archive, { ...own, uid: 6 }, 'another text');
  expect(await archive.findCopies('a', [{ ...own, ...fields }])).toEqual([null]);
});

test("a full scan deletes exactly the letters that it hasn't seen", async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  for (const uid of [1, 2, 3]) await putLetter(archive, testMessage(uid));
  // Each letter keeps the mark of the scan that saw it last, so after the second scan only 2 still
  // has the old one.
  await archive.markScanSeen(...folder, 'old', [{ uid: 1 }, { uid: 2 }, { uid: 3 }]);
  await archive.markScanSeen(...folder, 'new', [{ uid: 1 }, { uid: 3 }]);
  const tooMany = Array.from({ length: 1001 }, () => ({ uid: 2 }));
  // A refused list must mark nothing. Had the valid UID 2 been marked before the invalid 0 was
  // noticed, the deletion below would return 0 instead of 1.
  for (const refs of [[{ uid: 2 }, { uid: 0 }], tooMany]) {
    await expect(archive.markScanSeen(...folder, 'new', refs)).rejects.toThrow();
  }
  expect(await archive.pruneUnseen(...folder, 'new')).toBe(1);
  expect(await archive.pruneUnseen(...folder, 'new')).toBe(0);
  expect(await listedUids(archive)).toEqual([3, 1]);
});

test('folders can be listed while many messages are being deleted', async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  const uids = Array.from({ length: 1100 }, (_, index) => index + 1);
  await archive.putAll(uids.map((uid) => ({ summary: testMessage(uid), content: Buffer.from('x') })));
  await archive.markScanSeen(...folder, 'scan', [{ uid: 1 }, { uid: 1100 }]);
  let isDone = false;
  const pruning = archive.pruneUnseen(...folder, 'scan').finally(() => {
    isDone = true;
  });
  // The deletion has been started but not awaited. An answer above 2 while `isDone` is false shows
  // that the count got its turn before all 1098 letters were gone.
  expect(await archive.count('a')).toBeGreaterThan(2);
  expect(isDone).toBe(false);
  expect(await pruning).toBe(1098);
  expect(await listedUids(archive)).toEqual([1100, 1]);
  expect(await test.messageFiles()).toHaveLength(2);
});

test('removing folders or an account deletes all of its data and nothing else', async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  // The same UID in four places, which differ by version, folder or account, so a deletion that
  // ignores one of these would take too much.
  const places = [
    { accountId: 'a', folder: 'INBOX', uidValidity: '7' },
    { accountId: 'a', folder: 'INBOX', uidValidity: '8' },
    { accountId: 'a', folder: 'Счета', uidValidity: '7' },
    { accountId: 'b', folder: 'INBOX', uidValidity: '7' },
  ];
  for (const place of places) {
    await putLetter(archive, testMessage(1, place));
    const state = { mailboxId: 'm', uidValidity: place.uidValidity, backfillTo: 0, ready: true, failed: [] };
    await archive.setFolder(place.accountId, place.folder, state);
  }
  const entry = (path: string) => ({ path, name: path, specialUse: null, mailboxId: 'm' });
  await archive.replaceFolders('a', [entry('INBOX'), entry('Счета')]);
  await archive.setSyncCheckpoint('a', { historyId: 5 });
  expect(await archive.getSyncCheckpoint('a')).toEqual({ historyId: 5 });

  // Version 8 is the one to keep, so the INBOX letter of version 7 goes.
  expect(await archive.pruneEpochs('a', 'INBOX', '8')).toBe(1);
  expect(await archive.get(testMessage(1, places[1]))).not.toBeNull();
  // Nothing goes while both folders are listed. Once the list is shorter, the letter and the saved
  // state of the missing folder are deleted.
  expect(await archive.removeUnlisted('a')).toBe(0);
  await archive.replaceFolders('a', [entry('INBOX')]);
  expect(await archive.removeUnlisted('a')).toBe(1);
  expect(await archive.getFolders('a')).toEqual([entry('INBOX')]);
  expect(await archive.getFolder('a', 'Счета')).toBeNull();
  expect(await archive.folderMailboxIds('a')).toEqual(['m']);

  // Only the INBOX letter of version 8 is left in this account by now. The letter of account b has
  // the same folder name and UID and must stay.
  expect(await archive.removeAccount('a')).toBe(1);
  expect([await archive.getFolders('a'), await archive.getFolder('a', 'INBOX')]).toEqual([null, null]);
  expect(await archive.getSyncCheckpoint('a')).toBeNull();
  expect(await archive.count('b')).toBe(1);
  expect(await archive.getFolder('b', 'INBOX')).toMatchObject({ uidValidity: '7' });
  expect(Object.keys((await archive.storageUsage()).byAccount)).toEqual(['b']);
  expect(await test.messageFiles()).toHaveLength(1);
});

test('an invalid reference to a message or page is refused', async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  const refusals: [refused: Promise<unknown>, problem: string][] = [
    [archive.get(testMessage(0)), 'Некорректный UID письма.'],
    [archive.get(testMessage(2 ** 32)), 'Некорректный UID письма.'],
    [archive.get(testMessage(1, { uidValidity: '9'.repeat(21) })), 'Некорректная версия почтовой папки.'],
    [archive.get(testMessage(1, { accountId: '' })), 'Некорректный почтовый аккаунт.'],
    [archive.get(testMessage(1, { folder: 'a\0b' })), 'Некорректная почтовая папка.'],
    [archive.listPage(...folder, { limit: 101 }), 'Некорректный размер страницы архива.'],
    [archive.listPage(...folder, { beforeDate: '2026-01-01' }), 'Некорректная дата позиции в архиве.'],
  ];
  // The calls began while the list was being built. Handlers are attached to all of them in the
  // same turn, so no rejection is left unhandled.
  await Promise.all(refusals.map(([refused, problem]) => expect(refused).rejects.toThrow(problem)));
});
