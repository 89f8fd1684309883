import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test, vi } from 'vitest';
import { openTestArchive, putLetter, type TestArchive } from '../../../tests/archive/test-archive.ts';
import { testMessage } from '../../../tests/test-message.ts';
import { searchFolder } from './local-search.ts';

const WORDS =
  'Ёлка ёж Страße STRASSE Σίσυφος 𐐀𐐩𐐐 \u212Aelvin C++ a.b İzmir счёт-фактура №12 и в 😀😀😀 договор мо\u0438\u0306 мой cafe\u0301 café'.split(
    ' ',
  );
const folder = ['a', 'INBOX', '7'] as const;

/** These words share too few characters for a filter to confuse them. */
const SECRETS = ['birthday', 'quicksand', 'newfoundland'];
const secretLetter = (secret: string, index: number) => ({
  summary: testMessage(index + 1),
  content: Buffer.from(`\r\n${secret}\r\n`),
});

/** Returns a repeatable sequence of pseudo-random numbers below `end`. */
function numbers(seed: number) {
  let state = seed;
  return (end: number) => {
    state = (Math.imul(state, 1103515245) + 12345) >>> 0;
    return (state >>> 8) % end;
  };
}

async function found(
  archive: TestArchive['archive'],
  query: string,
  { looksAtAll = false, limit = 100, unreadOnly = false } = {},
) {
  const { messages } = await searchFolder(
    (place) => archive.listPage(...folder, { ...place, ...(looksAtAll && { query: undefined }) }),
    { limit },
    { unreadOnly, query },
    async (summaries) => (await archive.searchTexts(summaries, query)).map((snippet) => snippet ?? ''),
  );
  return messages.map(({ uid }) => uid);
}

test.each([{ orderByDate: false }, { orderByDate: true }])(
  'a search finds every letter with its words, %o',
  async (options) => {
    await using test = await openTestArchive({ ...options, wordsAfterMs: 0 });
    const next = numbers(7);
    const text = (length: number) =>
      Array.from({ length }, () => WORDS[next(WORDS.length)]).join([' ', '\r\n', ' \t', ' '][next(4)]);
    const texts: string[] = [];
    const letter = (uid: number) => {
      const from = { name: text(1), address: 'b@x.test' };
      const summary = testMessage(uid, { subject: text(2), from, read: uid % 2 === 0 });
      const body = text(6);
      texts.push(summary.subject, summary.from.name, body.replace(/\s+/g, ' '));
      return { summary, content: Buffer.from(`Content-Type: text/plain; charset=utf-8\r\n\r\n${body}\r\n`) };
    };
    const { archive } = test;
    await archive.putAll(Array.from({ length: 60 }, (_, index) => letter(index + 1)));
    for (let uid = 61; uid <= 70; uid += 1) {
      const { summary, content } = letter(uid);
      await putLetter(archive, summary, content);
    }
    await archive.patch(testMessage(5), { subject: 'Новая тема' });
    // New mail arrives one by one; some of it is deleted or stored again.
    for (let uid = 71; uid <= 90; uid += 1) {
      await archive.putAll([letter(uid)]);
      if (uid % 3 === 0) await archive.remove(testMessage(uid));
      if (uid % 7 === 0) await archive.putAll([letter(uid)]);
    }

    const queries = Array.from({ length: 80 }, () => {
      const source = texts[next(texts.length)] ?? '';
      const start = next(source.length);
      const part = source.slice(start, start + 1 + next(12));
      return [part, part.toLowerCase(), part.toUpperCase()][next(3)] ?? '';
    });
    for (const query of [...queries, 'новая тема', 'ничего такого']) {
      const options = { limit: 1 + next(100), unreadOnly: next(4) === 0 };
      const all = await found(archive, query, { ...options, looksAtAll: true });
      expect(await found(archive, query, options), query).toEqual(all);
    }
    expect(await found(archive, 'НОВАЯ')).toEqual([5]);
  },
);

test('in an archive from an earlier version a search finds everything, and soon without opening each letter', async () => {
  await using test = await openTestArchive({ wordsAfterMs: 0 });
  await test.archive.putAll(SECRETS.map(secretLetter));
  await test.archive.close();
  using database = new DatabaseSync(join(test.directory, 'archive.sqlite'));
  for (const name of ['TRIGGER letter_words_added', 'TRIGGER letter_words_removed', 'TABLE letter_words']) {
    database.exec(`DROP ${name}`);
  }
  database.exec('PRAGMA user_version = 0');

  const archive = await test.reopen();
  expect(await found(archive, 'quicksand')).toEqual([2]);
  await vi.waitFor(async () => {
    const { messages } = await archive.listPage(...folder, { query: 'quicksand' });
    expect(messages.map(({ uid }) => uid)).toEqual([2]);
  });
  await archive.remove(testMessage(2));
  await archive.removeAccount('a');
  expect(database.prepare('SELECT id FROM word_packs UNION SELECT message FROM letter_words').all()).toEqual(
    [],
  );
});

test("word filters of another version are rebuilt, even if one letter's record is damaged", async () => {
  await using test = await openTestArchive({ wordsAfterMs: 0 });
  await test.archive.putAll(SECRETS.map(secretLetter));
  await test.archive.close();
  using database = new DatabaseSync(join(test.directory, 'archive.sqlite'));
  const before = database.prepare('SELECT data FROM word_packs').all();
  database.exec(`
    PRAGMA user_version = 999;
    UPDATE messages SET data = zeroblob(99) WHERE position = (SELECT MIN(position) FROM messages);
  `);

  const archive = await test.reopen();
  expect((await archive.listPage(...folder, { query: 'newfoundland', limit: 1 })).messages).toHaveLength(1);
  await vi.waitFor(() => {
    expect(database.prepare('SELECT 1 FROM letter_words WHERE pack IS NULL').all()).toEqual([]);
  });
  const after = database.prepare('SELECT data FROM word_packs').all();
  expect(after).toHaveLength(1);
  expect(after).not.toEqual(before);
});

test.each([
  { damage: 'cut', sql: 'UPDATE word_packs SET data = substr(data, 1, 20)' },
  { damage: 'foreign', sql: "UPDATE word_packs SET data = 'text'" },
  { damage: 'missing', sql: 'DELETE FROM word_packs' },
])('word filters that are $damage hide no letter', async ({ sql }) => {
  await using test = await openTestArchive({ wordsAfterMs: 0 });
  await test.archive.putAll(SECRETS.map(secretLetter));
  await test.archive.close();
  using database = new DatabaseSync(join(test.directory, 'archive.sqlite'));
  database.exec(sql);

  const archive = await test.reopen();
  expect(await found(archive, 'quicksand')).toEqual([2]);
});
