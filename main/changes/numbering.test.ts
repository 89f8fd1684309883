import { expect, test } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { isPresentNumber, isProvisional } from './numbering.ts';

const overImap = { provider: 'gmail' } as MailAccount;
const overGmail = { provider: 'gmail', cloudConnection: {} } as MailAccount;

test.each([
  { place: 'a queued move brings it to', uidValidity: '0', known: [false, false] },
  { place: 'it had on a former server', uidValidity: '01735372800', known: [false, false] },
  { place: 'it had on a former server that gave no number', uidValidity: '00', known: [false, false] },
  { place: 'the mail server numbers', uidValidity: '1735372800', known: [true, false] },
  { place: 'the Gmail index numbers', uidValidity: '9223372036854775809', known: [false, true] },
])('of stored changes the place that $place is still recognised', ({ uidValidity, known }) => {
  expect([overImap, overGmail].map((account) => isPresentNumber(account, { uidValidity }))).toEqual(known);
  expect(isProvisional({ uidValidity })).toBe(uidValidity === '0');
});
