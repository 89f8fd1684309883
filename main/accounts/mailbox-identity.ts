import { hash } from 'node:crypto';
import { isManagedGmail, isManagedImap, type MailAccount } from '../../shared/accounts/account.ts';
import { type MailProviderKey, type ServerConfig, serversOf } from '../../shared/accounts/presets.ts';
import { stableJson } from '../kit/input/json-document.ts';
import { withoutAccountGrant } from './mail-account.ts';
import { personalYandexLogin, usesYandexImap } from './yandex-login.ts';

/*
 * "Is it the same mailbox?" has three answers, from the loosest to the strictest:
 * - the same letters, regardless of the sign-in: `mailboxIdentity`, for stored letters;
 * - also the same message numbers: `mailboxBinding`, for data that refers to letters by UID;
 * - also the same way to sign in: `signInKey` and `isSameConnection`, for connections and running requests.
 */

/**
 * Identifies the mailbox of an account. All stored mail data carries this value, so that a copy is never shown for
 * another mailbox. The sync service computes the same value for a password account that it takes over.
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

/** Whether a stored identity belongs to the account's present mailbox, also under an alternative name. */
export function matchesMailboxIdentity(account: MailAccount, stored: string | undefined): boolean {
  return stored !== undefined && mailboxNames(account).includes(stored);
}

/** Whether both accounts open the same mailbox, regardless of how they sign in. */
export function hasSameLetters(one: MailAccount, other: MailAccount): boolean {
  const names = mailboxNames(overImap(one));
  return mailboxNames(overImap(other)).some((name) => names.includes(name));
}

/** The account as an IMAP server identifies it, also when it uses the Gmail API. */
export function overImap(account: MailAccount): MailAccount {
  if (!isManagedGmail(account)) return account;
  const { cloudConnection: _, ...direct } = account;
  return direct as MailAccount;
}

/** All identities under which copies of this mailbox may be stored. */
export function mailboxNames(account: MailAccount): string[] {
  if (isManagedImap(account)) return managedImapNames(account);
  return [
    ...[account.username, ...addressLogins(account)].map((login) => mailboxIdentity(account, login)),
    ...(usesYandexImap(account) ? yandexNames(account) : []),
  ];
}

/**
 * The preset providers accept the address in any letter case as the login. Older copies keep the case that they were
 * created with.
 */
function addressLogins({ provider, email, username }: MailAccount): string[] {
  const address = email.toLowerCase();
  return provider !== 'custom' && username?.toLowerCase() === address ? [email, address] : [];
}

function managedImapNames(account: MailAccount): string[] {
  const { archiveMailboxId, imapServers } = account.cloudConnection ?? {};
  if (archiveMailboxId === undefined) return [];
  const names = [archiveMailboxId, mailboxIdentity(account)];
  // The sync service signs in with the lowercase address. An earlier copy may use the address as typed.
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
  return serversOf('yandex').flatMap(({ imap: { host } }) =>
    logins.flatMap((login) => (login && imap ? fingerprint(serverLogin(login, { ...imap, host })) : [])),
  );
}

/** The mailbox of an account and how it is reached. As long as this stays the same, message numbers stay valid. */
export type MailboxBinding = {
  accountId: string;
  provider: MailProviderKey;
  /** In lower case. */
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

export function mailboxKey(account: MailAccount): string {
  return JSON.stringify(mailboxBinding(account), [...BINDING_FIELDS]);
}

/** The mailbox id in reminders. The format must not change, because stored reminders use it. */
export function reminderMailbox(account: MailAccount): string {
  const { provider, email, username, imap, cloudConnection: connection } = account;
  const connectionParts = connection ? [connection.id, connection.methodEpoch ?? 0] : [];
  return fingerprint([provider, email, ...serverLogin(username, imap), ...connectionParts]);
}

/** Identifies how a mailbox is opened. Refreshed tokens and other display names don't change it. */
export function signInKey(account: MailAccount): string {
  const { provider, username, password, imap, oauth } = withoutAccountGrant(account);
  return stableJson({ provider, username, password, imap, oauth, connection: account.cloudConnection });
}

/** Whether both accounts use the same sync service connection with the same sign-in. */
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
