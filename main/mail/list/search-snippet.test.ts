/*
 * Checks how a query becomes a matcher and how the text around a hit is cut. The snippet helper
 * runs both steps together, while headerMatches is tested with patterns written by hand.
 */
import { expect, test } from 'vitest';
import { headerMatches, matchSnippet, searchMatcher } from './search-snippet.ts';

const snippet = (text: string, query: string) => {
  const matcher = searchMatcher(query);
  return matcher && matchSnippet(text, matcher);
};

// In the last case the word starts at 42, so the cut at 42 - 32 = 10 falls inside the first emoji
// and moves back to 9. The other end, 42 + 5 + 88 = 135, splits the second emoji and moves on to
// 136.
test.each([
  ['words over a line break, in another case', 'Ваш ЗАКАЗ\n№5 готов', 'заказ  №5', 'Ваш ЗАКАЗ №5 готов'],
  ['characters of a pattern taken literally', 'цена (5+5)\\2', '(5+5)\\2', 'цена (5+5)\\2'],
  ['no match', 'цена 5555', '5+5', ''],
  ['letters that are stored as two characters', 'Мои\u0306 чай', 'мой', 'Мой чай'],
  ['a query of such letters', 'Мой чай', 'чаи\u0306', 'Мой чай'],
  [
    'a cut at both ends that keeps the emoji whole',
    `${'а'.repeat(9)}😀${'б'.repeat(31)}слово${'в'.repeat(87)}😀конец`,
    'слово',
    `… 😀${'б'.repeat(31)}слово${'в'.repeat(87)}😀 …`,
  ],
])('a snippet shows %s', (_, text, query, expected) => {
  expect(snippet(text, query)).toBe(expected);
});

test('a blank query matches nothing, and the headers explain a hit in an address', () => {
  expect(searchMatcher(' \n ')).toBeNull();
  const message = { subject: 'Счёт', from: { name: 'Анна', address: 'anna@example.com' }, to: [] };
  expect(headerMatches(message, /anna@/iu)).toBe(true);
  expect(headerMatches(message, /boris/iu)).toBe(false);
});
