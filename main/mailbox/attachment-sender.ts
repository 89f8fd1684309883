import { isDeepStrictEqual } from 'node:util';
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { isRecord } from '../../shared/records.ts';
import { mailboxBinding } from '../accounts/mailbox-identity.ts';
import { findAccount } from '../accounts/stored-account.ts';
import { requireCurrentMethodRef, staleMethodRef } from '../mail/method-reference.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';

/**
 * The account that attachments are read from. `assertCurrent` fails once it, its sign-in or the user behind it has
 * changed: call it after each read from the server and before a file is written.
 */
export async function attachmentSender(
  load: ProfileStore['load'],
  accountId: string,
  ref: Pick<MessageRef, 'methodEpoch'>,
): Promise<{ sender: MailAccount; assertCurrent: () => Promise<void> }> {
  const before = await load();
  const sender = findAccount(before, accountId);
  requireCurrentMethodRef(sender, ref);
  const access = accessTo(before, sender);
  return {
    sender,
    async assertCurrent() {
      const now = await load();
      const account = now.accounts.find(({ id }) => id === accountId);
      if (!account || !isDeepStrictEqual(accessTo(now, account), access)) throw staleMethodRef();
    },
  };
}

/** Everything that decides whose mailbox is read, and for whom. The connection holds the sign-in method's epoch. */
function accessTo(profile: ProfileDocument, account: MailAccount) {
  const sync = isRecord(profile.sync) ? profile.sync : {};
  const owner = sync.userId || profile.syncProfileOwner;
  return {
    ...mailboxBinding(account),
    cloudConnection: account.cloudConnection,
    token: sync.token,
    device: sync.deviceId,
    owner,
  };
}
