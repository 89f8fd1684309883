/*
 * Checks the two ways in which a rule is prefilled: from selected letters and from the folder in
 * view. Each table row holds the input and the expected part of the rule.
 */
import { expect, test } from 'vitest';
import { proposeRuleFromMessages } from '../model/rule-proposal.ts';
import { newMailRule } from './edited-rule.ts';

/**
 * Letters belong to account `a` unless a case names another one.
 */
const letter = (address: string, subject: string, accountId = 'a') => ({
  accountId,
  from: { name: '', address },
  subject,
});

// Senders and subjects match regardless of case and outer spaces, and the first letter's spelling
// is kept, trimmed. There is no proposal when nothing is shared, when the shared values are empty,
// when the letters are from two accounts, or when there are none. Neither an address with a line
// break nor a subject of 321 characters is used.
test.each([
  [[letter('Shop@x.ru', 'Счёт'), letter('shop@x.ru ', 'Акт')], { from: 'Shop@x.ru', subject: '' }],
  [[letter('a@x.ru', ' Счёт'), letter('b@x.ru', 'счёт')], { from: '', subject: 'Счёт' }],
  [[letter('a@x.ru', 'Счёт'), letter('b@x.ru', 'Акт')], undefined],
  [[letter('', ''), letter('', '')], undefined],
  [[letter('a@x.ru', ''), letter('a@x.ru', '', 'b')], undefined],
  [[letter('a@x.ru\r\nBcc: b@x.ru', 'С'.repeat(321))], undefined],
  [[], undefined],
])('a rule for several letters suggests their common sender or subject (%#)', (letters, condition) => {
  expect(proposeRuleFromMessages(letters)).toEqual(condition && { accountId: 'a', ...condition });
});

// The last case has an account that isn't listed, so its folder is ignored along with it.
// `toMatchObject` compares only the named properties, which leaves room for the random id.
test.each([
  [undefined, { accountId: 'a', action: 'archive' }],
  [
    { accountId: 'b', path: 'Junk', spam: true },
    { accountId: 'b', action: 'spam' },
  ],
  [
    { accountId: 'b', path: 'Inbox', spam: false },
    { accountId: 'b', action: 'archive' },
  ],
  [
    { accountId: 'b', path: 'Счета', spam: false },
    { accountId: 'b', action: 'move', destination: 'Счета' },
  ],
  [
    { accountId: 'gone', path: 'Счета', spam: false },
    { accountId: 'a', action: 'archive' },
  ],
])('a new rule has the action that fits its folder (%#)', (destination, expected) => {
  expect(newMailRule([{ id: 'a' }, { id: 'b' }], destination)).toMatchObject(expected);
});
