/*
 * Checks that splitting keeps the text, the empty lines and the limit.
 */
import { expect, test } from 'vitest';
import { breakLongLines } from './long-lines.ts';

test('a very long line is broken between words without losing text', () => {
  // This gives 3,000 × 7 + 12,000 = 33,000 characters, the last 12,000 without a space.
  const endless = `${'слово\u2028 '.repeat(3_000)}${'я'.repeat(12_000)}`;
  const lines = breakLongLines(`Привет\n\n${endless}\nПока`);
  expect(lines.join('')).toBe(`Привет${endless}Пока`);
  expect(lines.slice(0, 2)).toEqual(['Привет', '']);
  expect(lines.every((line) => line.length <= 5_000)).toBe(true);
  expect(lines[2]).toMatch(/слово\u2028 $/);
});
