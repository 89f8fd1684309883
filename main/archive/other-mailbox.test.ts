/*
 * Follows changes of one account from profile to profile and records when its saved letters are
 * given up. The account id and address stay the same throughout, so only the identity of the
 * mailbox can make the difference.
 */
import { expect, test } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { testAccount } from '../../tests/test-account.ts';
import { mailboxIdentity } from '../accounts/mailbox-identity.ts';
import { forgetOtherMailboxes } from './forget-other-mailboxes.ts';

const anna = testAccount({ email: 'anna@velmora.test', password: 'secret' }, { host: 'imap', port: 993 });
const shared = (archiveMailboxId?: string): MailAccount => ({
  ...{ id: anna.id, provider: 'custom', email: anna.email, displayName: '' },
  cloudConnection: {
    ...{ id: 'c', ownerId: 'o', status: 'connected', revision: 1 },
    ...(archiveMailboxId && { archiveMailboxId }),
  },
});

test('saved letters stay with their mailbox and are never shown to another owner of its address', async () => {
  const forgotten: string[] = [];
  const follow = forgetOtherMailboxes({ removeAccount: async (id) => void forgotten.push(id) });
  const change = (before: MailAccount, after: MailAccount) =>
    follow({ accounts: [before] }, { accounts: [after] });
  // A new password, a move to a shared connection with the same identity and an identity added
  // later all keep the letters.
  await change(anna, { ...anna, password: 'other' });
  await change(anna, shared(mailboxIdentity(anna)));
  await change(shared(), shared(mailboxIdentity(anna)));
  expect(forgotten).toEqual([]);
  // The username now points to another mailbox, whether or not the earlier identity was recorded.
  await change(shared(mailboxIdentity(anna)), { ...anna, username: 'boris' });
  await change(shared(), { ...anna, username: 'boris' });
  expect(forgotten).toEqual([anna.id, anna.id]);
});
