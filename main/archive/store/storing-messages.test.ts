/*
 * Checks the writing of letters: the files that result, repeated writes, broken sources,
 * interruptions and a nearly full disk. Content goes in as a stream through `put` or whole through
 * `putAll` and `putLetter`, and the tests then compare the bytes, summaries, usage and files. The
 * common rule is that a write which fails leaves neither a record nor a file. `PassThrough`
 * sources hold a write open, so that a test can act in the middle of it.
 */
import { readdirSync, statSync } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { PassThrough, Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { openTestArchive, putLetter } from '../../../tests/archive/test-archive.ts';
import { testMessage } from '../../../tests/test-message.ts';
import { type MailArchive, MIN_FREE_BYTES } from './mail-archive.ts';

/**
 * Content bytes in a full frame of a message file. Each frame adds 16 bytes, and an empty letter
 * still takes one frame.
 */
const FRAME = 65_536;
const letter = testMessage(5);
const folder = ['a', 'INBOX', '7'] as const;

// The sizes lie around the frame boundary. For example, 65,537 bytes need two frames and make a
// file of 65,569 bytes.
test.each([
  { size: 0, frames: 1 },
  { size: FRAME, frames: 1 },
  { size: FRAME + 1, frames: 2 },
  { size: 3 * FRAME - 100, frames: 3 },
])('a stored message of $size bytes is returned unchanged', async ({ size, frames }) => {
  await using test = await openTestArchive();
  // `Buffer.from` keeps the low eight bits of each number. The shifted part changes the pattern
  // between blocks of 256 bytes: index 0 gives 0 and index 256 gives 1.
  const content = Buffer.from(Array.from({ length: size }, (_, index) => index * 31 + (index >> 8)));
  // The cuts at 1000 and 70,000 don't fall on a frame boundary, so frames have to be assembled
  // across chunks.
  const chunks = [content.subarray(0, 1000), content.subarray(1000, 70_000), content.subarray(70_000)];
  expect(await test.archive.put(letter, letter, Readable.from(chunks))).toBe(true);

  // Reading after a reopen proves that the letter comes from the disk and not from memory.
  const archive = await test.reopen();
  const raw = await archive.openRawWithSize(letter);
  expect(raw?.size).toBe(size);
  expect(raw && content.equals(await buffer(raw.stream))).toBe(true);
  const [file = ''] = await test.messageFiles();
  expect((await stat(file)).size).toBe(size + frames * 16);
});

test('a message is stored only once, unless its file is missing', async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  const first = new PassThrough();
  const storing = archive.put(letter, letter, first);
  const second = Readable.from(['another copy']);
  // The first source is still open, so this call meets a write in progress. It has to wait for the
  // outcome, return false and destroy its own source.
  const repeated = archive.put(letter, letter, second);
  first.end('the message');
  expect([await storing, await repeated]).toEqual([true, false]);
  expect(second.destroyed).toBe(true);
  expect(await putLetter(archive, letter)).toBe(false);

  const [file = ''] = await test.messageFiles();
  // The record stays while its file is gone. `areStored` notices this, and the next write replaces
  // the record instead of adding a second one.
  await rm(file);
  expect(await archive.areStored([letter])).toEqual([false]);
  expect(await putLetter(archive, letter, 'downloaded again')).toBe(true);
  expect(await archive.areStored([letter])).toEqual([true]);
  expect(await archive.count('a')).toBe(1);
  // 16 bytes of text and 16 of the frame make 32. The size of the lost file is no longer counted.
  expect((await archive.storageUsage()).byAccount).toEqual({ a: 'downloaded again'.length + 16 });
});

test('an incomplete message leaves nothing behind', async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  // Fails after two full frames, when part of the letter may already be on the disk.
  const broken = async function* () {
    yield Buffer.alloc(2 * FRAME);
    throw new Error('connection lost');
  };
  const cases = [
    { source: Readable.from([Buffer.alloc(9)]), expectedSize: 10, failure: 'Письмо загружено не полностью.' },
    {
      source: Readable.from([Buffer.alloc(11)]),
      expectedSize: 10,
      failure: 'Размер загруженного письма отличается от указанного сервером.',
    },
    { source: Readable.from(broken()), expectedSize: 3 * FRAME, failure: 'connection lost' },
    { source: Readable.from([Buffer.alloc(1)]), expectedSize: -1, failure: 'Некорректный размер письма.' },
  ];
  for (const { source, expectedSize, failure } of cases) {
    await expect(archive.put(letter, letter, source, { expectedSize })).rejects.toThrow(failure);
    // The source is destroyed in each case, even if the expected size is refused, so a download
    // isn't left hanging.
    expect(source.destroyed).toBe(true);
  }
  expect(await test.messageFiles()).toEqual([]);
  expect(await archive.get(letter)).toBeNull();
  expect(await putLetter(archive, letter)).toBe(true);
});

test("letters stored together get previews, and one deleted meanwhile doesn't affect the others", async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  const small = (uid: number, text: string) => ({
    summary: testMessage(uid, { preview: '' }),
    content: Buffer.from(`Subject: ${uid}\r\n\r\n${text}\r\n`),
  });
  await archive.putAll([small(1, 'first'), small(2, 'old')]);
  // Unlike `put`, `putAll` replaces a letter that is already stored: 2 gets its new text and
  // preview. Letter 3 is removed while the batch is under way, so the call is rejected, yet 2 and
  // 4 are kept.
  const storing = archive.putAll([small(2, 'new'), small(3, 'unwanted'), small(4, 'last')]);
  // The expectation is attached before the removal, so that the rejection has a handler when it
  // comes.
  const cancelled = expect(storing).rejects.toMatchObject({ code: 'ARCHIVE_CANCELLED' });
  await archive.remove(testMessage(3));
  await cancelled;

  const { messages } = await archive.listPage(...folder);
  expect(messages.map(({ uid, preview }) => ({ uid, preview }))).toEqual([
    { uid: 4, preview: 'last' },
    { uid: 2, preview: 'new' },
    { uid: 1, preview: 'first' },
  ]);
  const raw = await archive.openRaw(testMessage(2));
  expect(raw && (await buffer(raw)).toString()).toBe(small(2, 'new').content.toString());
  // Letters 1, 2 and 4 have one file each. Neither the old text of 2 nor the unwanted 3 leaves a
  // file.
  expect(await test.messageFiles()).toHaveLength(3);
  await archive.close();
  const late = archive.putAll([small(5, 'late')]);
  await expect(late).rejects.toMatchObject({ code: 'ARCHIVE_CLOSED' });
});

/**
 * Each action makes letter 5 unwanted or the archive unavailable. The range and the scan do so by
 * leaving 5 out, and the new version by keeping only 8.
 */
const interruptions: { by: string; interrupt: (archive: MailArchive) => Promise<unknown> }[] = [
  { by: 'deleting it', interrupt: (archive) => archive.remove(letter) },
  { by: 'a range without it', interrupt: (archive) => archive.reconcile(...folder, 1, 9, []) },
  { by: 'a full scan without it', interrupt: (archive) => archive.pruneUnseen(...folder, 'scan') },
  { by: 'a new UIDVALIDITY', interrupt: (archive) => archive.pruneEpochs('a', 'INBOX', '8') },
  { by: 'removing its account', interrupt: (archive) => archive.removeAccount('a') },
  { by: 'closing the archive', interrupt: (archive) => archive.close() },
];
test.each(interruptions)('$by stops the storing of a message', async ({ interrupt }) => {
  await using test = await openTestArchive();
  const { archive } = test;
  await archive.markScanSeen(...folder, 'scan', [{ uid: 6 }]);
  const seen = testMessage(6);
  const source = new PassThrough();
  // Two frames of content arrive and the source stays open, so the write has begun but can't
  // finish by itself.
  source.write(Buffer.alloc(2 * FRAME));
  const storing = archive.put(letter, letter, source);
  const cancelled = expect(storing).rejects.toMatchObject({ code: 'ARCHIVE_CANCELLED' });
  // Without this wait, the interruption could come before there is a file to clean up.
  await expect.poll(() => test.messageFiles()).toHaveLength(1);
  await interrupt(archive);
  await cancelled;
  expect(source.destroyed).toBe(true);
  expect(await test.messageFiles()).toEqual([]);
  const reopened = await test.reopen();
  expect(await reopened.count('a')).toBe(0);
  // Letter 6 was marked as seen by the scan but never stored. The interruption of 5 must not
  // prevent its storing.
  expect(await putLetter(reopened, seen)).toBe(true);
});

test("a cancelled write fails with the caller's reason", async () => {
  await using test = await openTestArchive();
  const giveUp = new AbortController();
  const source = new PassThrough();
  // The caller's own error must come through, not the archive's cancellation code.
  const storing = test.archive.put(letter, letter, source, { signal: giveUp.signal });
  const failed = expect(storing).rejects.toThrow('paused');
  source.write('beginning');
  giveUp.abort(new Error('paused'));
  await failed;
  expect(source.destroyed).toBe(true);
  expect(await test.archive.count('a')).toBe(0);
});

test('simultaneous writes together leave the disk reserve free', async () => {
  const size = 4 * FRAME;
  // A full frame takes 65,552 bytes in a file and a letter of four frames 262,208. After two
  // letters, 163,880 bytes are left above the reserve, too few for a third.
  const frame = FRAME + 16;
  const encrypted = 4 * frame;
  // Frames that are written during a measurement may be counted twice, so there is room for that, but not for a third letter.
  let room = 2 * encrypted + 2.5 * frame;
  // A disk answers with its state at one moment.
  const measureSpace = async () => {
    // `test` is declared further down, so this function can run only after `openTestArchive` has
    // returned. It counts just the message files, not the database.
    const entries = readdirSync(test.directory, { recursive: true, withFileTypes: true });
    const files = entries.filter((entry) => entry.isFile() && entry.parentPath.includes('blobs'));
    const sizes = files.map((entry) => statSync(join(entry.parentPath, entry.name)).size);
    return { bavail: MIN_FREE_BYTES + room - sizes.reduce((bytes, one) => bytes + one, 0), bsize: 1 };
  };
  await using test = await openTestArchive({ measureSpace });
  const { archive } = test;
  const put = (uid: number, options = {}, length = size) =>
    archive.put(testMessage(uid), testMessage(uid), Readable.from([Buffer.alloc(length)]), options);

  // The known sizes must be taken into account together. Measured separately, each of the three
  // letters would seem to fit. Which one is refused doesn't matter.
  const results = await Promise.allSettled([1, 2, 3].map((uid) => put(uid, { expectedSize: size })));
  expect(results.flatMap((result) => (result.status === 'rejected' ? [result.reason] : []))).toEqual([
    expect.objectContaining({ code: 'ARCHIVE_DISK_LOW', requiredFreeBytes: MIN_FREE_BYTES + encrypted }),
  ]);
  // If the size is unknown, storing begins and stops when the space runs out.
  const requiredFreeBytes = MIN_FREE_BYTES + 3 * frame;
  // Two frames fit into the remaining 2.5, and the third doesn't. The space reported as required
  // covers all three frames of this letter.
  await expect(put(4)).rejects.toMatchObject({ code: 'ARCHIVE_DISK_LOW', requiredFreeBytes });
  // The free space is back at 2.5 frames, so the unfinished letter's file is gone.
  expect(await archive.storageUsage()).toMatchObject({
    byAccount: { a: 2 * encrypted },
    freeBytes: MIN_FREE_BYTES + 2.5 * frame,
  });
  // The free space is now one byte below the reserve. An unknown size asks for the reserve alone,
  // while a known size of 0 adds the 16 bytes of its single frame.
  room = 2 * encrypted - 1;
  await expect(put(5)).rejects.toMatchObject({ requiredFreeBytes: MIN_FREE_BYTES });
  await expect(put(5, { expectedSize: 0 }, 0)).rejects.toMatchObject({
    requiredFreeBytes: MIN_FREE_BYTES + 16,
  });
  expect(await test.messageFiles()).toHaveLength(2);
});

test('a message deleted while it is read can be read to the end', async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  const content = Buffer.alloc(5 * FRAME, 'text');
  await putLetter(archive, letter, content);
  const stream = await archive.openRaw(letter);
  // The open stream must outlive the record: new reads get null at once, but the file goes only
  // when this stream no longer needs it.
  await archive.remove(letter);
  expect(await archive.openRaw(letter)).toBeNull();
  expect(stream && (await buffer(stream))).toEqual(content);
  await expect.poll(() => test.messageFiles()).toEqual([]);
});
