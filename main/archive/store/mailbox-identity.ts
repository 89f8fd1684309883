import { hash } from 'node:crypto';
import { isManagedImap, type MailAccount, type ServerConfig } from '../../../shared/accounts/account.ts';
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
  if (stored === undefined) return false;
  if (isManagedImap(account)) return matchesManagedImap(account, stored);
  if (stored === mailboxIdentity(account)) return true;
  return usesYandexImap(account) && matchesYandex(account, stored);
}

function matchesManagedImap(account: MailAccount, stored: string): boolean {
  const { archiveMailboxId, imapServers } = account.cloudConnection ?? {};
  if (archiveMailboxId === undefined) return false;
  if (stored === archiveMailboxId || stored === mailboxIdentity(account)) return true;
  // The service signs in with the address in small letters; the copy may be from before, with the address as typed.
  const { email } = account;
  if (!imapServers || email === email.toLowerCase()) return false;
  const server = { host: imapServers.imapHost, port: 993, secure: true };
  return (
    archiveMailboxId === fingerprint(serverLogin(email.toLowerCase(), server)) &&
    stored === fingerprint(serverLogin(email, server))
  );
}

function matchesYandex(account: MailAccount, stored: string): boolean {
  const { username, email, imap } = account;
  const shortLogin = personalYandexLogin(account);
  const logins = [username];
  if (username === email) logins.push(shortLogin);
  else if (username === shortLogin) logins.push(email);
  return YANDEX_IMAP_HOSTS.some((host) =>
    logins.some(
      (login) => login !== undefined && imap && stored === fingerprint(serverLogin(login, { ...imap, host })),
    ),
  );
}

function serverLogin(login: string | undefined, imap: ServerConfig | undefined): unknown[] {
  return [login, imap?.host, imap?.port, imap?.secure];
}

function fingerprint(parts: unknown[]): string {
  return hash('sha256', JSON.stringify(parts));
}
