/*
 * Checks that copies of a letter within one archive share a single file on disk, and that this
 * sharing doesn't endanger any copy. The tests copy letters by reading them from an archive and
 * storing the stream again, then compare file identities, reported usage and contents. They also
 * cover a damaged original, a copy into another archive, and files that lost their sharing outside
 * the program.
 */
import { readFile, rm, stat, writeFile } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { openTestArchive, putLetter, type TestArchive } from '../../../tests/archive/test-archive.ts';
import { testMessage } from '../../../tests/test-message.ts';
import type { MailArchive } from './mail-archive.ts';

const inbox = testMessage(5);
const [work, all] = ['Work', 'All'].map((folder) => testMessage(5, { folder })) as [
  typeof inbox,
  typeof inbox,
];
/**
 * Bytes of content in a frame. Encryption adds 16 to each, so three frames take 3 * 65,552 =
 * 196,656 bytes on disk.
 */
const FRAME = 65_536;

async function copyLarge(archive: MailArchive, from: typeof inbox, to: typeof inbox): Promise<void> {
  const letter = await archive.openRawWithSize(from);
  if (letter) await archive.put(to, to, letter.stream, { expectedSize: letter.size });
}

/**
 * Hands over the stream it has already read to the end together with the content, as the sign of
 * where the letter came from.
 */
async function copySmall(archive: MailArchive, from: typeof inbox, to: typeof inbox): Promise<void> {
  const source = (await archive.openRaw(from)) ?? undefined;
  if (source) await archive.putAll([{ summary: to, content: await buffer(source), source }]);
}

async function read(archive: MailArchive, letter: typeof inbox): Promise<Buffer | null> {
  const stream = await archive.openRaw(letter);
  return stream && buffer(stream);
}

/**
 * Counts inodes rather than paths, because hard links give one file several names.
 */
const filesOnDisk = async (archive: TestArchive) =>
  new Set(await Promise.all((await archive.messageFiles()).map(async (path) => (await stat(path)).ino))).size;

test.each([
  { size: 3 * FRAME, stored: 3 * (FRAME + 16), copy: copyLarge },
  { size: 900, stored: 916, copy: copySmall },
])('a letter of $size bytes in several folders takes its space once', async ({ size, stored, copy }) => {
  // The callback reads this variable at each measurement, so assigning to it later changes the
  // free space the archive sees.
  let bavail = 2 ** 30;
  await using test = await openTestArchive({ measureSpace: async () => ({ bavail, bsize: 1 }) });
  // Cyrillic letters take two bytes in UTF-8, so `size` characters are more than `size` bytes, and
  // the next line cuts them to the exact length.
  const content = `Subject: Счёт\r\n\r\n${'Договор '.repeat(size)}`.slice(0, size - 20).padEnd(size, '.');
  const letter = Buffer.from(content).subarray(0, size);
  const usage = async () => (await test.archive.storageUsage()).byAccount;
  await putLetter(test.archive, inbox, letter);
  // From now on there is no room for new letters.
  bavail = 2 ** 20;
  await copy(test.archive, inbox, work);
  // Removes the message the contents were first written for: the copy must outlive it and still
  // serve as a source for further copies.
  await test.archive.remove(inbox);
  expect(await usage()).toEqual({ a: stored });
  await copy(test.archive, work, all);
  await copy(test.archive, all, inbox);
  expect(await filesOnDisk(test)).toBe(1);
  expect(await usage()).toEqual({ a: stored });

  // After reopening, the shared letters must be readable from what is on the disk alone.
  const archive = await test.reopen();
  for (const place of [inbox, work, all]) {
    expect((await read(archive, place))?.equals(letter)).toBe(true);
  }
  expect((await archive.searchTexts([work, all], 'договор')).every(Boolean)).toBe(true);
  await archive.remove(work);
  await archive.remove(inbox);
  expect(await usage()).toEqual({ a: stored });
  expect((await read(archive, all))?.equals(letter)).toBe(true);
  await archive.remove(all);
  expect(await usage()).toEqual({});
  expect(await test.messageFiles()).toEqual([]);
});

test('a damaged letter is not copied to other folders', async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  await putLetter(archive, inbox, 'a'.repeat(2 * FRAME));
  const [file = ''] = await test.messageFiles();
  // Zeros of the same length as the two encrypted frames, so the file's size doesn't give the
  // damage away.
  await writeFile(file, Buffer.alloc(2 * (FRAME + 16)));
  await expect(copyLarge(archive, inbox, work)).rejects.toMatchObject({ code: 'ARCHIVE_CORRUPT' });
  expect(await archive.areStored([work])).toEqual([false]);
  // The failed copy must not leave a second name behind.
  expect(await test.messageFiles()).toEqual([file]);
});

test('a letter copied from another archive gets a file of its own', async () => {
  await using one = await openTestArchive();
  await using other = await openTestArchive();
  await putLetter(one.archive, inbox, 'the letter');
  const letter = await one.archive.openRaw(inbox);
  if (letter) await other.archive.put(work, work, letter);
  await one.archive.remove(inbox);
  expect(String(await read(other.archive, work))).toBe('the letter');
});

test('letters share their files again after the archive was copied with a separate file for each', async () => {
  await using test = await openTestArchive();
  const letters = [inbox, testMessage(6)];
  for (const letter of letters) {
    await putLetter(test.archive, letter, `the letter ${letter.uid}`);
    for (const folder of ['Work', 'All']) await copyLarge(test.archive, letter, { ...letter, folder });
  }
  await test.archive.close();
  // Deleting the path before writing gives each name a file of its own. Writing in place would
  // change the file behind all its names.
  for (const path of await test.messageFiles()) {
    const content = await readFile(path);
    await rm(path);
    await writeFile(path, content);
  }
  expect(await filesOnDisk(test)).toBe(6);
  const archive = await test.reopen();
  await archive.ensureAvailable();
  // Polls, because the files may still be being joined when `ensureAvailable` resolves. Two
  // letters in three folders keep six names but need two files.
  await expect.poll(() => filesOnDisk(test)).toBe(2);
  expect(await test.messageFiles()).toHaveLength(6);
  expect(String(await read(archive, { ...inbox, folder: 'All' }))).toBe('the letter 5');
});
