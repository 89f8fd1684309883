/*
 * Decides which login names and which password may go to the sync service when a mailbox is handed
 * over. A saved password is tied to the servers and login that it was saved with: `chooseLogins`
 * compares these for servers sent by the user, and `requiredProfile` compares fingerprints for
 * servers that the service keeps for a domain. `usablePassword` then makes the last check on
 * whichever password was picked. Nothing is stored here, and a refusal is thrown as an error with
 * a text for the user.
 */
import { hash } from 'node:crypto';
import type { MailAccount, PersonalImapServers } from '../../shared/accounts/account.ts';
import { isRecord } from '../../shared/records.ts';
import { mailServerHostname } from '../accounts/mail-servers.ts';
import { typedPassword } from '../accounts/typed-password.ts';
import { sameJson } from '../kit/input/json-document.ts';
import { cloudError } from './cloud-mail-errors.ts';
import type { Discovery } from './discovery.ts';
import { savedPersonalServers } from './sign-in-family.ts';

/**
 * Matches the ASCII control characters, tabs and line breaks included, and DEL.
 */
const CONTROL = /[\u0000-\u001f\u007f]/;
/**
 * Both limits count UTF-8 bytes, not characters. A Cyrillic letter takes two, so a login of 161
 * such letters has 322 bytes and is over the limit of 320.
 */
const MAX_PASSWORD_BYTES = 4_096;
const MAX_LOGIN_BYTES = 320;

type Logins = { imapUsername?: string; smtpUsername?: string };

const isPlainText = (value: string, maxBytes: number) =>
  Buffer.byteLength(value) <= maxBytes && !CONTROL.test(value);

/** Whether the service accepts the saved login and password. */
export function hasPlainLogin({ username, password }: MailAccount): boolean {
  if (!username || !password) return false;
  return isPlainText(username, MAX_LOGIN_BYTES) && isPlainText(password, MAX_PASSWORD_BYTES);
}

/** The fingerprint of a saved account's servers and login, computed like those of the service's own profiles. */
export function savedManagedImapFingerprint(
  account: MailAccount,
  address: string,
  domain: string,
): string | undefined {
  // Undefined means that the account can't be compared with a service profile: it isn't custom,
  // its login isn't exactly the address, IMAP isn't secure from the start, or a server is missing.
  const { provider, username, imap, smtp } = account;
  const imapHost = mailServerHostname(imap?.host);
  const smtpHost = mailServerHostname(smtp?.host);
  const isUsual = provider === 'custom' && username === address && imap?.secure && smtp;
  if (!isUsual || !imapHost || !smtpHost) return undefined;
  // Order, types and leading number all enter the hash, so a change here would stop every
  // fingerprint from matching. Ports 993 and 587 with STARTTLS give [1, domain, imapHost,
  // smtpHost]; with secure SMTP on 465 it is [3, domain, imapHost, 993, smtpHost, 465, "tls"].
  const parts =
    imap.port === 993 && smtp.port === 587 && !smtp.secure
      ? [1, domain, imapHost, smtpHost]
      : [3, domain, imapHost, imap.port, smtpHost, smtp.port, smtp.secure ? 'tls' : 'starttls'];
  return hash('sha256', JSON.stringify(parts));
}

/**
 * One unknown name or unsuitable value rejects the whole input. Blank names are dropped, as if not
 * entered. The length is measured before trimming.
 */
function personalLogin(input: unknown): Logins {
  if (input === undefined) return {};
  const invalid = () => cloudError('Проверьте имена пользователей для IMAP и SMTP.', 'MAIL_CLOUD_VALIDATION');
  if (!isRecord(input)) throw invalid();
  const logins: Logins = {};
  for (const [name, value] of Object.entries(input)) {
    const isLogin = typeof value === 'string' && isPlainText(value, MAX_LOGIN_BYTES);
    if ((name !== 'imapUsername' && name !== 'smtpUsername') || !isLogin) throw invalid();
    if (value.trim()) logins[name] = value.trim();
  }
  return logins;
}

type LoginChoice = {
  /** The user names entered by the user. */
  typed: unknown;
  email: string;
  ownServers: PersonalImapServers | undefined;
  replaced: MailAccount | undefined;
  isBatch: boolean;
};

/** Decides which user names are sent to the service, and whether the saved password may be used with them. */
export function chooseLogins({ typed, email, ownServers, replaced, isBatch }: LoginChoice) {
  const address = email.toLowerCase();
  // The saved login counts only if the servers to be sent equal the saved ones. Otherwise `saved`
  // is undefined and the saved password can't be reused with own servers.
  const isSameServer = replaced && ownServers && sameJson(savedPersonalServers(replaced), ownServers);
  const saved = isSameServer ? replaced.username : undefined;
  const isDefault = isBatch ? saved === address : saved?.toLowerCase() === address;
  // Typed names come last, so each replaces the saved one for its protocol only.
  const toSend: Logins = {
    ...(saved && !isDefault && { imapUsername: saved, smtpUsername: saved }),
    ...personalLogin(typed),
  };
  if (!ownServers && Object.keys(toSend).length > 0) {
    throw cloudError('Отдельные имена пользователей доступны для личного IMAP.', 'MAIL_CLOUD_VALIDATION');
  }
  // A name that isn't sent stands for the address. With "box1" saved and "box2" typed for SMTP,
  // the pair is ["box1", "box2"]; the second isn't the saved login, so the password must be
  // entered again.
  const effective = [toSend.imapUsername ?? address, toSend.smtpUsername ?? address];
  const canReusePassword =
    !ownServers ||
    (saved !== undefined && effective.every((login) => login === saved || (isDefault && login === address)));
  return { toSend, canReusePassword };
}

/**
 * The service's server profile for this domain. Fails unless it matches the saved account, because a saved password
 * may be sent only to the servers that it was saved for.
 */
export function requiredProfile(
  { imapProfileFingerprints }: Discovery,
  domain: string,
  email: string,
  replaced: MailAccount | undefined,
  fallback: string | undefined,
): string | undefined {
  // If the service publishes no fingerprint for the domain, nothing is compared here and the
  // caller's value is returned.
  const published = imapProfileFingerprints.get(domain);
  if (published === undefined) return fallback;
  if (!replaced || savedManagedImapFingerprint(replaced, email.toLowerCase(), domain) !== published) {
    throw cloudError(
      'Сохранённые настройки не совпадают с профилем почтового сервера Velmora Sync.',
      'MAIL_CLOUD_CONFLICT',
    );
  }
  return published;
}

export function usablePassword(
  given: string | undefined,
  ownServers: PersonalImapServers | undefined,
): string {
  // An empty password, one that is too long and one with control characters all get the same
  // error.
  const password = typedPassword(given ?? '', ownServers?.imapHost);
  if (!password || !isPlainText(password, MAX_PASSWORD_BYTES)) {
    throw cloudError('Введите пароль для почтовой программы.', 'MAIL_CLOUD_CREDENTIALS');
  }
  return password;
}
