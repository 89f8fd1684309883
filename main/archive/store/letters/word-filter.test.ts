import { expect, test } from 'vitest';
import { mayHave, queryPieces, wordFilter } from './word-filter.ts';

test('letters that a search takes for the same are the same for the filter', () => {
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

test('a filter has the pieces of every word and few others', () => {
  const words = Array.from({ length: 600 }, (_, index) => `слово${(index * 7919).toString(36)}`);
  const filter = wordFilter(words.join('\n'));
  expect(filter.length).toBeLessThanOrEqual(1024);
  expect(words.filter((word) => !mayHave(filter, queryPieces(word)))).toEqual([]);
  const others = words.map((word) => `чужое${[...word.slice(5)].reverse().join('')}`);
  expect(others.filter((word) => mayHave(filter, queryPieces(word))).length).toBeLessThan(30);
});
