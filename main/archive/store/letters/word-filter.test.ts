import { afterEach, expect, test } from 'vitest';
import { readArchivedText } from '../../../mail/letter/parse-mail.ts';
import { mayHave, queryPieces, wordFilter } from './word-filter.ts';

test('the word filter treats the same characters as equal as the search does', () => {
  const letters = Array.from({ length: 0x10000 }, (_, code) => String.fromCharCode(code));
  const cased = letters.filter((letter) => /\p{Cased}|\p{Changes_When_Casefolded}/u.test(letter));
  const all = cased.join('');
  const lost = cased.filter((letter) => {
    const same = all.match(new RegExp(letter, 'giu')) ?? [];
    const [piece] = queryPieces(`${letter}ab`);
    return same.length === 0 || same.some((other) => queryPieces(`${other}ab`)[0] !== piece);
  });
  expect(lost).toEqual([]);
});

test('a word filter matches every part of its words and hardly anything else', () => {
  const words = Array.from({ length: 600 }, (_, index) => `слово${(index * 7919).toString(36)}`);
  const filter = wordFilter(words.join('\n'));
  expect(filter.length).toBeLessThan(3_000);
  for (const length of [1, 2, 3, 20]) {
    expect(words.filter((word) => !mayHave(filter, queryPieces(word.slice(-length))))).toEqual([]);
  }
  // Characters that none of the words contains.
  const others = Array.from({ length: 600 }, (_, index) => String.fromCharCode(0x4e00 + index));
  for (const other of [others, others.map((letter) => `${letter}о`), others.map((letter) => `сл${letter}`)]) {
    expect(other.filter((word) => mayHave(filter, queryPieces(word))).length).toBeLessThan(60);
  }
});

const zone = process.env.TZ;
afterEach(() => {
  process.env.TZ = zone ?? '';
});

test('the time of a forwarded letter is found in any time zone', async () => {
  const letter = Buffer.from(
    'Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: message/rfc822\r\nContent-Disposition: inline\r\n\r\n' +
      'Date: Thu, 31 Dec 2026 21:47:05 +0000\r\n\r\nHello\r\n--b--\r\n',
  );
  process.env.TZ = 'Pacific/Pago_Pago';
  const filter = wordFilter(await readArchivedText(letter));
  const shown = new Set<string>();
  for (const name of ['Pacific/Kiritimati', 'Asia/Kathmandu', 'Europe/Moscow', 'America/St_Johns']) {
    process.env.TZ = name;
    const text = await readArchivedText(letter);
    shown.add(text);
    expect(mayHave(filter, queryPieces(text)), text).toBeTruthy();
  }
  expect(shown.size).toBe(4);
  expect(mayHave(filter, queryPieces('21:58:36'))).toBeFalsy();
});
