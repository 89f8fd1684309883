/*
 * Checks how the text of a recipient field is completed, separated and stripped of names, using
 * plain strings without rendering the field.
 */
import { expect, test } from 'vitest';
import { afterPicked, inOneLine, recipientSuggestions, withoutNames } from './recipient-suggestions.ts';

const remembered = ['Ivan@x.org', 'anna@x.org', 'vera@y.org'];
const offered = (value: string) => recipientSuggestions(value, remembered).map((entry) => entry.value);

test.each([
  ['', remembered],
  ['X.ORG', ['Ivan@x.org', 'anna@x.org']],
  ['ivan@x.org, a', ['ivan@x.org, anna@x.org', 'ivan@x.org, vera@y.org']],
  ['ivan@x.org;  ve', ['ivan@x.org;  vera@y.org']],
  ['new@z.org', []],
  ['vera@y.org, ANNA@x.org', []],
])('suggestions for "%s" match its last address', (value, expected) => {
  expect(offered(value)).toEqual(expected);
});

test.each([
  ['anna@x.orgh', 'anna@x.org, h'],
  ['anna@x.org v', 'anna@x.org, v'],
  ['anna@x.org, v', 'anna@x.org, v'],
  ['anna@x.or', 'anna@x.or'],
  ['anna@x.org ', 'anna@x.org '],
])('after a picked address the field never holds "%s" as one', (value, expected) => {
  expect(afterPicked('anna@x.org', value)).toBe(expected);
});

// In the last row the heading line has no cell with an @, so it stays whole.
test.each([
  ['Иван Петров <ivan@x.org>', 'ivan@x.org'],
  ['a@x.org, "Петров, Иван" <ivan@x.org>; <b@x.org>', 'a@x.org, ivan@x.org; b@x.org'],
  ['Иван <не адрес>', 'Иван <не адрес>'],
  ['MAILTO:a@x.org?subject=Hello%20all;mailto:b@x.org', 'a@x.org;b@x.org'],
  ['a@x.org, Иван <mailto:ivan@x.org?cc=b@x.org>', 'a@x.org, ivan@x.org'],
  ['a@x.org\r\nИван <ivan@x.org>\r\n', 'a@x.org, ivan@x.org'],
  ['Иван\tivan@x.org\tМосква\nИмя\tадрес\n\ta@x.org\n', 'ivan@x.org, Имя\tадрес, a@x.org'],
])('the pasted "%s" becomes "%s"', (pasted, plain) => {
  expect(withoutNames(inOneLine(pasted))).toBe(plain);
});

test("a long text pasted into the recipients by mistake doesn't block the window", () => {
  // These 60,000 characters contain no address, so a pattern that rescans the rest from each
  // position would become very slow.
  const text = 'слово '.repeat(10_000);
  const start = performance.now();
  expect(withoutNames(text)).toBe(text);
  expect(performance.now() - start).toBeLessThan(1_000);
});
