import { expect, test } from 'vitest';
import { appendRecipients } from './recipients.ts';

const many = (count: number) => Array.from({ length: count }, (_, index) => `p${index}@a.ru`);

test.each([
  { to: '', value: 'x@a.ru, y@a.ru' },
  { to: 'b@a.ru', value: 'b@a.ru, x@a.ru, y@a.ru' },
  { to: 'b@a.ru;', value: 'b@a.ru; x@a.ru, y@a.ru' },
  { to: 'b@a.ru, ', value: 'b@a.ru, x@a.ru, y@a.ru' },
  { to: 'X@a.ru', value: 'X@a.ru, y@a.ru' },
  { to: 'x@a.ru, y@a.ru', value: 'x@a.ru, y@a.ru' },
])('adding recipients to "$to" gives "$value"', ({ to, value }) => {
  const fields = { to, cc: 'c@a.ru', bcc: '' };
  expect(appendRecipients(fields, 'to', ['x@a.ru', 'C@a.ru', 'y@a.ru', 'Y@a.ru']).value).toBe(value);
});

test('a field holds at most a hundred addresses, and larger additions are refused', () => {
  const fields = { to: many(99).join(', '), cc: '', bcc: '' };
  expect(appendRecipients(fields, 'to', ['x@a.ru']).added).toBe(1);
  expect(() => appendRecipients(fields, 'to', ['x@a.ru', 'y@a.ru'])).toThrow(
    'В одно поле можно добавить до 100 адресов.',
  );
});
