/*
 * Checks how letters are counted as conversations through their `messageId`, `inReplyTo` and
 * `references`, and when a count is reported as partial. The first test does this with links made
 * while letters are stored or patched. The other two close the archive, change its database
 * directly and reopen it, so that links are missing and must be added during use. There the
 * callback given to `findThreadCounts` tells when it is worth asking again.
 */
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { openTestArchive, putLetter } from '../../../tests/archive/test-archive.ts';
import { testMessage } from '../../../tests/test-message.ts';

/**
 * The folders whose letters may be counted. Letters of an isolated folder don't add to
 * conversations seen from other folders.
 */
const scopes = [
  { path: 'INBOX', uidValidity: '7' },
  { path: 'Отправленные', uidValidity: '7' },
  { path: 'Спам', uidValidity: '7', isolated: true },
];
const question = testMessage(1, { messageId: '<question@x>' });
const answer = testMessage(2, { messageId: '<answer@x>', inReplyTo: '<question@x>' });
/**
 * Names only the answer, not the question, so it joins the question's conversation through the
 * answer alone.
 */
const thanks = testMessage(3, {
  messageId: '<thanks@x>',
  references: ['<answer@x>'],
  folder: 'Отправленные',
});

test('a conversation counts each message once, even if several folders have it', async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  // None of these four may raise the count of 3: `copy` repeats a `messageId`, `spam` is isolated,
  // `foreign` belongs to another account and the folder of `elsewhere` isn't in `scopes`.
  const copy = { ...answer, folder: 'Отправленные', uid: 9 };
  const spam = { ...answer, messageId: '<spam@x>', folder: 'Спам' };
  const foreign = { ...answer, messageId: '<foreign@x>', accountId: 'b' };
  const elsewhere = { ...answer, messageId: '<elsewhere@x>', folder: 'Корзина' };
  for (const letter of [question, answer, thanks, copy, spam, foreign, elsewhere])
    await putLetter(archive, letter);
  const alone = testMessage(4, { messageId: '' });

  const counts = await archive.findThreadCounts('a', [question, thanks, alone], scopes);
  expect([...counts]).toEqual([
    [question, { count: 3, partial: false }],
    [thanks, { count: 3, partial: false }],
  ]);
  // Seen from the isolated folder, the spam letter counts itself and the three others that it is
  // linked with.
  expect((await archive.findThreadCounts('a', [spam], scopes)).get(spam)).toEqual({
    count: 4,
    partial: false,
  });

  // Without its reference, `thanks` is no longer connected, which leaves the question and the
  // answer.
  await archive.patch(thanks, { references: [] });
  expect((await archive.findThreadCounts('a', [question], scopes)).get(question)?.count).toBe(2);
  const references = Array.from({ length: 40 }, (_, index) => `<${index}@x>`);
  // With 40 references the links of this letter are incomplete, so the count is marked as partial.
  await archive.patch(answer, { references });
  expect((await archive.findThreadCounts('a', [question], scopes)).get(question)?.partial).toBe(true);
});

test('an archive from an earlier version gets missing sizes and conversations during use', async () => {
  await using test = await openTestArchive();
  for (const letter of [question, answer, thanks]) await putLetter(test.archive, letter, 'x');
  await test.archive.close();
  const database = new DatabaseSync(join(test.directory, 'archive.sqlite'));
  // The order matters: SQLite refuses to drop a column that an index or trigger still uses.
  database.exec(`
    DROP TRIGGER message_added_usage; DROP TRIGGER message_removed; DROP TABLE storage_usage;
    DROP TRIGGER sharing_message_removed; DROP INDEX messages_contents;
    ALTER TABLE messages DROP COLUMN contents;
    DROP INDEX messages_unmeasured; ALTER TABLE messages DROP COLUMN stored_bytes;
    ALTER TABLE garbage DROP COLUMN stored_bytes;
    DROP TABLE thread_links; DROP INDEX messages_pending_threads; DROP INDEX messages_truncated_threads;
    ALTER TABLE messages DROP COLUMN thread_indexed;`);
  database.close();

  const archive = await test.reopen();
  const linked = Promise.withResolvers<void>();
  // The first call answers at once with the question alone and marks the count as partial. The
  // missing links are added afterwards, and the second call finds all three letters.
  const counts = await archive.findThreadCounts('a', [question], scopes, linked.resolve);
  expect(counts.get(question)).toEqual({ count: 1, partial: true });
  await linked.promise;
  const complete = await archive.findThreadCounts('a', [question], scopes);
  expect(complete.get(question)).toEqual({ count: 3, partial: false });
  // Each letter has one byte of content and 16 of its frame. The sizes were dropped as well and
  // had to be measured again.
  expect((await archive.storageUsage()).byAccount).toEqual({ a: 3 * 17 });
  await archive.removeAccount('a');
  expect((await archive.storageUsage()).byAccount).toEqual({});
  expect(await test.messageFiles()).toEqual([]);
});

test('after a large download, conversations are counted as soon as it pauses', async () => {
  await using test = await openTestArchive();
  await putLetter(test.archive, question);
  await test.archive.close();
  const database = new DatabaseSync(join(test.directory, 'archive.sqlite'));
  // The table holds a single letter, so one rowid for all rows can't clash. SQLite numbers the
  // letters stored later from above it.
  database.exec('UPDATE messages SET rowid = 1000000');
  database.close();

  const archive = await test.reopen();
  const answers = Array.from({ length: 24 }, (_, index) =>
    testMessage(10 + index, { messageId: `<${index}@x>`, inReplyTo: '<question@x>' }),
  );
  await archive.putAll(answers.map((summary) => ({ summary, content: Buffer.from('x') })));
  const linked = Promise.withResolvers<void>();
  const counts = await archive.findThreadCounts('a', [question], scopes, linked.resolve);
  // The 24 answers are stored, but not all of them are linked yet. Afterwards they make 25
  // together with the question.
  expect(counts.get(question)?.partial).toBe(true);
  await linked.promise;
  const complete = await archive.findThreadCounts('a', [question], scopes);
  expect(complete.get(question)).toEqual({ count: 25, partial: false });
});
