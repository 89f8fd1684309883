/*
 * Checks the word filter against the regular expressions a search uses, and checks how often it
 * matches wrongly.
 */
import { expect, test } from 'vitest';
import { mayHave, queryPieces, wordFilter } from './word-filter.ts';

test('the word filter treats the same characters as equal as the search does', () => {
  const letters = Array.from({ length: 0x10000 }, (_, code) => String.fromCharCode(code));
  const cased = letters.filter((letter) => /\p{Cased}|\p{Changes_When_Casefolded}/u.test(letter));
  const all = cased.join('');
  const lost = cased.filter((letter) => {
    const same = all.match(new RegExp(letter, 'giu')) ?? [];
    // With "ab" the word has three characters, so it gives one piece, which differs only by the
    // letter.
    const [piece] = queryPieces(`${letter}ab`);
    return same.length === 0 || same.some((other) => queryPieces(`${other}ab`)[0] !== piece);
  });
  expect(lost).toEqual([]);
});

test('a word filter matches every part of its words and hardly anything else', () => {
  // Index 1 gives "слово63z", which is then looked up as "z", "3z", "63z" and whole.
  const words = Array.from({ length: 600 }, (_, index) => `слово${(index * 7919).toString(36)}`);
  const filter = wordFilter(words.join('\n'));
  expect(filter.length).toBeLessThan(3_000);
  for (const length of [1, 2, 3, 20]) {
    expect(words.filter((word) => !mayHave(filter, queryPieces(word.slice(-length))))).toEqual([]);
  }
  // Characters that none of the words contains.
  const others = Array.from({ length: 600 }, (_, index) => String.fromCharCode(0x4e00 + index));
  for (const other of [others, others.map((letter) => `${letter}о`), others.map((letter) => `сл${letter}`)]) {
    // One wrong match in twenty would be about 30 of 600; the limit leaves room for chance.
    expect(other.filter((word) => mayHave(filter, queryPieces(word))).length).toBeLessThan(60);
  }
});
