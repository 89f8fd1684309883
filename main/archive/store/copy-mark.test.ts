/*
 * Checks how the sign-in epoch of an account is compared with the epoch in a stored record.
 */
import { expect, test } from 'vitest';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { archiveMethodChanged } from './copy-mark.ts';

test('a copy is recognised as made under an earlier sign-in method', () => {
  const account = (methodEpoch: number): MailAccount => ({
    id: 'a',
    provider: 'custom',
    email: 'anna@velmora.test',
    displayName: 'Анна',
    cloudConnection: { id: 'c', ownerId: 'o', status: 'connected', revision: 1, methodEpoch },
  });
  // At epoch 0 no record counts as changed.
  expect(archiveMethodChanged(account(0), {})).toBe(false);
  expect(archiveMethodChanged(account(2), { methodEpoch: 2 })).toBe(false);
  expect(archiveMethodChanged(account(2), { methodEpoch: 1 })).toBe(true);
  // A record without an epoch, or no record at all, doesn't match epoch 2.
  expect(archiveMethodChanged(account(2), {})).toBe(true);
  expect(archiveMethodChanged(account(2), null)).toBe(true);
});
