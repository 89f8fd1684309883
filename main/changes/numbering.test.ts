import { expect, test } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { isPresentNumber, isProvisional } from './numbering.ts';

const overImap = { provider: 'gmail' } as MailAccount;
const overGmail = { provider: 'gmail', cloudConnection: {} } as MailAccount;

test.each([
  { place: 'a queued move', uidValidity: '0', known: [false, false] },
  { place: 'the mail server', uidValidity: '1735372800', known: [true, false] },
  { place: 'the Gmail index', uidValidity: '9223372036854775809', known: [false, true] },
])('a UID assigned by $place is recognised', ({ uidValidity, known }) => {
  expect([overImap, overGmail].map((account) => isPresentNumber(account, { uidValidity }))).toEqual(known);
  expect(isProvisional({ uidValidity })).toBe(uidValidity === '0');
});
