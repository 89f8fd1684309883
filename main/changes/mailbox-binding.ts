import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import type { MailboxBinding } from './mail-mutation.ts';

export const BINDING_FIELDS = [
  'accountId',
  'provider',
  'email',
  'connectionId',
  'ownerId',
  'methodEpoch',
  'imapHost',
  'imapPort',
  'imapSecure',
  'username',
] as const satisfies (keyof MailboxBinding)[];

export function mailboxBinding(account: MailAccount): MailboxBinding {
  const { cloudConnection: connection, imap, username } = account;
  return {
    accountId: account.id,
    provider: account.provider,
    email: account.email.toLowerCase(),
    ...(connection && { connectionId: connection.id, ownerId: connection.ownerId }),
    methodEpoch: connection?.methodEpoch ?? 0,
    ...(imap && { imapHost: imap.host, imapPort: imap.port, imapSecure: imap.secure }),
    ...(username !== undefined && { username }),
  };
}

export function sameMailbox(one: MailboxBinding, other: MailboxBinding): boolean {
  return BINDING_FIELDS.every((field) => one[field] === other[field]);
}

/** Names the mailbox behind an account; another server, login or sign-in method gives another text. */
export function mailboxKey(account: MailAccount): string {
  return JSON.stringify(mailboxBinding(account), [...BINDING_FIELDS]);
}

/** Its messages keep their UID in every folder, so a moved message can be named before the server answers. */
export function hasStableUids(account: MailAccount): boolean {
  return isManagedGmail(account);
}
