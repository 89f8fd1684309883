import { hash } from 'node:crypto';
import {
  isManagedGmail,
  isManagedImap,
  type MailAccount,
  type ServerConfig,
} from '../../../shared/accounts/account.ts';
import { personalYandexLogin, usesYandexImap, YANDEX_IMAP_HOSTS } from '../../accounts/yandex-login.ts';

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
export function isSameMailbox(one: MailAccount, other: MailAccount): boolean {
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

function serverLogin(login: string | undefined, imap: ServerConfig | undefined): unknown[] {
  return [login, imap?.host, imap?.port, imap?.secure];
}

function fingerprint(parts: unknown[]): string {
  return hash('sha256', JSON.stringify(parts));
}
