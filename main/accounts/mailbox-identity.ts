import { hash } from 'node:crypto';
import {
  isManagedGmail,
  isManagedImap,
  type MailAccount,
  type MailProviderKey,
  type ServerConfig,
} from '../../shared/accounts/account.ts';
import { stableJson } from '../kit/json-document.ts';
import { withoutAccountGrant } from './mail-account.ts';
import { personalYandexLogin, usesYandexImap, YANDEX_IMAP_HOSTS } from './yandex-login.ts';

/*
 * "Is it the same mailbox?" has three answers, from the loosest to the strictest:
 * - it has the same letters, whoever signs in to it: `mailboxIdentity`, for stored letters;
 * - its letters have the same numbers, too: `mailboxBinding`, for whatever names letters by their UID;
 * - it is also opened in the same way: `signInKey` and `isSameConnection`, for connections and running requests.
 */

/**
 * Names the mailbox behind an account. Everything stored of a mailbox carries it, so that a copy is never shown for
 * another mailbox. The sync service computes the same for a password account that it takes over.
 */
export function mailboxIdentity(account: MailAccount, login = account.username): string {
  const { provider, cloudConnection: connection, imap } = account;
  if (provider === 'custom' && connection) {
    return fingerprint(['managed-imap', connection.ownerId, connection.id, connection.archiveMailboxId]);
  }
  if (provider === 'gmail' && connection) {
    return fingerprint([...serverLogin(login, imap), 'gmail-api', connection.ownerId, connection.id]);
  }
  return fingerprint(serverLogin(login, imap));
}

/** Whether a stored identity belongs to the account's present mailbox, also under another name for the same one. */
export function matchesMailboxIdentity(account: MailAccount, stored: string | undefined): boolean {
  return stored !== undefined && mailboxNames(account).includes(stored);
}

/** Whether both accounts lead to one mailbox, whoever signs in to it. */
export function hasSameLetters(one: MailAccount, other: MailAccount): boolean {
  const names = mailboxNames(overImap(one));
  return mailboxNames(overImap(other)).some((name) => names.includes(name));
}

/** The account as the mail server itself would know it, also when it is read over the Gmail interface. */
export function overImap(account: MailAccount): MailAccount {
  if (!isManagedGmail(account)) return account;
  const { cloudConnection: _, ...direct } = account;
  return direct as MailAccount;
}

/** Every identity that a copy of the account's present mailbox may carry. */
export function mailboxNames(account: MailAccount): string[] {
  if (isManagedImap(account)) return managedImapNames(account);
  return [
    ...[account.username, ...addressLogins(account)].map((login) => mailboxIdentity(account, login)),
    ...(usesYandexImap(account) ? yandexNames(account) : []),
  ];
}

/** The known services take the address as login in any capitals. A copy keeps those it was begun with. */
function addressLogins({ provider, email, username }: MailAccount): string[] {
  const address = email.toLowerCase();
  return provider !== 'custom' && username?.toLowerCase() === address ? [email, address] : [];
}

function managedImapNames(account: MailAccount): string[] {
  const { archiveMailboxId, imapServers } = account.cloudConnection ?? {};
  if (archiveMailboxId === undefined) return [];
  const names = [archiveMailboxId, mailboxIdentity(account)];
  // The service signs in with the address in small letters; the copy may be from before, with the address as typed.
  const { email } = account;
  if (!imapServers || email === email.toLowerCase()) return names;
  const server = { host: imapServers.imapHost, port: 993, secure: true };
  const isConfirmed = archiveMailboxId === fingerprint(serverLogin(email.toLowerCase(), server));
  return isConfirmed ? [...names, fingerprint(serverLogin(email, server))] : names;
}

function yandexNames(account: MailAccount): string[] {
  const { username, email, imap } = account;
  const shortLogin = personalYandexLogin(account);
  const logins = [username];
  if (username === email) logins.push(shortLogin);
  else if (username === shortLogin) logins.push(email);
  return YANDEX_IMAP_HOSTS.flatMap((host) =>
    logins.flatMap((login) => (login && imap ? fingerprint(serverLogin(login, { ...imap, host })) : [])),
  );
}

/** The mailbox behind an account, and the way to it. As long as it is the same its letters keep their numbers. */
export type MailboxBinding = {
  accountId: string;
  provider: MailProviderKey;
  /** Lower case. */
  email: string;
  connectionId?: string;
  ownerId?: string;
  methodEpoch: number;
  imapHost?: string;
  imapPort?: number;
  imapSecure?: boolean;
  username?: string;
};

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

export function sameBinding(one: MailboxBinding, other: MailboxBinding): boolean {
  return BINDING_FIELDS.every((field) => one[field] === other[field]);
}

/** The binding as one text. */
export function mailboxKey(account: MailAccount): string {
  return JSON.stringify(mailboxBinding(account), [...BINDING_FIELDS]);
}

/** Which mailbox a reminder belongs to. Reminders have always stored it in this form. */
export function reminderMailbox(account: MailAccount): string {
  const { provider, email, username, imap, cloudConnection: connection } = account;
  const wayThere = connection ? [connection.id, connection.methodEpoch ?? 0] : [];
  return fingerprint([provider, email, ...serverLogin(username, imap), ...wayThere]);
}

/** Says how a mailbox is opened. A renewed token is no other way, nor is another name for the mailbox. */
export function signInKey(account: MailAccount): string {
  const { provider, username, password, imap, oauth } = withoutAccountGrant(account);
  return stableJson({ provider, username, password, imap, oauth, connection: account.cloudConnection });
}

/** Whether both are reached through one connection of the sync service, which signs in to it as before. */
export function isSameConnection(one: MailAccount | undefined, other: MailAccount): boolean {
  const [before, now] = [one?.cloudConnection, other.cloudConnection];
  return (
    before !== undefined &&
    before.id === now?.id &&
    before.ownerId === now.ownerId &&
    (before.methodEpoch ?? 0) === (now.methodEpoch ?? 0) &&
    one?.provider === other.provider
  );
}

function serverLogin(login: string | undefined, imap: ServerConfig | undefined): unknown[] {
  return [login, imap?.host, imap?.port, imap?.secure];
}

function fingerprint(parts: unknown[]): string {
  return hash('sha256', JSON.stringify(parts));
}
