import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { isRecord } from '../../shared/records.ts';
import { mailboxBinding } from '../accounts/mailbox-identity.ts';
import { findAccount } from '../accounts/stored-account.ts';
import { sameJson } from '../kit/input/json-document.ts';
import { requireCurrentMethodRef, staleMethodRef } from '../mail/access/method-reference.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';

/**
 * Returns the account whose attachments are read. `assertCurrent` fails if the account, its sign-in or its user has
 * changed: call it after each read from the server and before writing a file.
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
      if (!account || !sameJson(accessTo(now, account), access)) throw staleMethodRef();
    },
  };
}

/** Returns all that determines whose mailbox is read and for whom, including the sign-in method. */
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
