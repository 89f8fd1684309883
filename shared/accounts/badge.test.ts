/*
 * Checks which emojis and colours `normalizeBadge` keeps, how it tidies them and which it refuses
 * with an error.
 */
import { expect, test } from 'vitest';
import { normalizeBadge } from './badge.ts';

const EMOJI_FAILURE = 'Введите один эмодзи или оставьте поле пустым.';

test.each([
  { emoji: ' 👩‍👩‍👧‍👦 ', kept: '👩‍👩‍👧‍👦' },
  { emoji: '👍🏽', kept: '👍🏽' },
  { emoji: '🇷🇺', kept: '🇷🇺' },
  { emoji: '1️⃣', kept: '1️⃣' },
  { emoji: '❤', kept: '❤' },
  { emoji: '  ', kept: undefined },
])('the emoji "$emoji" is kept as "$kept"', ({ emoji, kept }) => {
  expect(normalizeBadge({ emoji }).emoji).toBe(kept);
});

// The last value is 33 long, 2 for the emoji and 31 spaces: the limit of 32 applies before
// trimming, which would have left one valid emoji.
test.each(['😀😀', 'Я', null, `😀${' '.repeat(31)}`])('%j is no emoji', (emoji) => {
  expect(() => normalizeBadge({ emoji })).toThrow(EMOJI_FAILURE);
});

test('a colour is stored in lower case and must have six digits', () => {
  expect(normalizeBadge({ color: ' #A1B2C3 ' })).toEqual({ color: '#a1b2c3' });
  expect(() => normalizeBadge({ color: '#abc' })).toThrow('Укажите цвет в формате #RRGGBB');
});
