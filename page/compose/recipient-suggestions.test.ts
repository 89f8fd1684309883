import { expect, test } from 'vitest';
import { recipientSuggestions } from './recipient-suggestions.ts';

const remembered = ['Ivan@x.org', 'anna@x.org', 'vera@y.org'];
const offered = (value: string) => recipientSuggestions(value, remembered).map((entry) => entry.value);

test.each([
  ['', remembered],
  ['X.ORG', ['Ivan@x.org', 'anna@x.org']],
  ['ivan@x.org, a', ['ivan@x.org, anna@x.org', 'ivan@x.org, vera@y.org']],
  ['ivan@x.org;  ve', ['ivan@x.org;  vera@y.org']],
  ['new@z.org', []],
])('"%s" is completed with what fits its last address', (value, expected) => {
  expect(offered(value)).toEqual(expected);
});
