/*
 * Checks how names, addresses and dates are read from header fields, given as a map from
 * lower-case field names to lists of raw values. Most cases are unusual spellings that must still
 * give a usable name, address or time.
 */
import { expect, test } from 'vitest';
import { fieldAddresses, fieldDate, readHeader, senderOf } from './letter-header.ts';

// Quoted commas and brackets must not split a person in two, which the second check with another
// recipient would reveal.
test.each([
  ['Анна <anna@b.c>', 'Анна'],
  ['"Анна, \\"Бор\\"  (А)" <anna@b.c>', 'Анна, "Бор" (А)'],
  ['anna@b.c (Анна)', 'Анна'],
  ['" Анна " <anna@b.c>', 'Анна'],
  ["O'Neil =?utf-8?B?0JA=?= <anna@b.c>", "O'Neil А"],
  ['<anna@b.c>', ''],
  ['anna@b.c', ''],
])('%s is read the same alone and in a list of recipients', (person, name) => {
  const read = (to: string) => fieldAddresses(new Map([['to', [to]]]), 'to');
  const anna = { name, address: 'anna@b.c' };
  expect(read(person)).toEqual([anna]);
  expect(read(`${person}, x@y.z`)).toEqual([anna, { name: '', address: 'x@y.z' }]);
});

// An address inside the display name must not become the sender's, so of two addresses in angle
// brackets the last one counts. A colon may belong to a name or begin a group, whose first member
// is then taken.
test.each([
  ['"Банк help@bank.test", <eve@evil.test>', 'Банк help@bank.test', 'eve@evil.test'],
  ['"Банк" <help@bank.test> <eve@evil.test>', 'Банк <help@bank.test>', 'eve@evil.test'],
  ['"Анна <anna@b.c>"', 'Анна', 'anna@b.c'],
  ['anna@b.c (Анна (дом))', 'Анна', 'anna@b.c'],
  ['1C:Предприятие <info@1c.test>', '1C:Предприятие', 'info@1c.test'],
  ['Отдел: Анна <anna@b.c>, x@y.z;', 'Анна', 'anna@b.c'],
])('the sender %s can be answered', (from, name, address) => {
  expect(senderOf(new Map([['from', [from]]]))).toEqual({ name, address });
});

// MSK is three hours ahead of UTC, so 10:00 becomes 07:00. A numeric offset wins over the zone in
// brackets.
test.each([
  ['Mon, 05 Feb 2024 10:00:00 MSK', '07:00'],
  ['Mon, 05 Feb 2024 10:00 eet', '08:00'],
  ['Mon Feb  5 10:00:00 CEST 2024', '08:00'],
  ['Mon, 05 Feb 2024 10:00:00 EST', '15:00'],
  ['Mon, 05 Feb 2024 10:00:00 +0500 (MSK)', '05:00'],
])('the date "%s" is %s UTC', (date, time) => {
  expect(fieldDate(new Map([['date', [date]]])).toISOString()).toBe(`2024-02-05T${time}:00.000Z`);
});

test("an endless date doesn't delay the list", () => {
  const header = readHeader(Buffer.from(`Date: ${'a'.repeat(100_000)}`));
  const began = performance.now();
  // An unreadable date gives an invalid `Date`, not an exception.
  expect(fieldDate(header).getTime()).toBeNaN();
  // Reading all of it would take seconds.
  expect(performance.now() - began).toBeLessThan(500);
});
