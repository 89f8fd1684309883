/*
 * Checks mail server settings under two sets of rules. `serverConfig` takes what a user enters for
 * a direct connection and is lenient about the host, while `personalImapServers` describes servers
 * for the sync service and demands DNS names with a dot. Both return new objects with hosts in
 * lower case, so equal servers compare as equal text.
 */
import { isIP } from 'node:net';
import { domainToASCII } from 'node:url';
import type { PersonalImapServers } from '../../shared/accounts/account.ts';
import type { ServerConfig } from '../../shared/accounts/presets.ts';
import { isRecord } from '../../shared/records.ts';
import { cleanString, fail } from '../kit/input/mail-input.ts';

const MAX_HOST_LENGTH = 253;
/**
 * Needs at least two characters. The colon admits IPv6 addresses such as `2001:db8::1`; two dots
 * in a row also match and are refused separately.
 */
const HOST = /^[a-z0-9][a-z0-9.:-]*[a-z0-9]$/;
/**
 * 1 + 61 + 1 gives the DNS limit of 63 characters, with no hyphen at either end.
 */
const DOMAIN_LABEL = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/;

/** Checks server settings entered by the user. IP addresses and local names are allowed. */
export function serverConfig(input: unknown, kind: 'imap' | 'smtp'): ServerConfig {
  if (!isRecord(input)) return fail(`Не заданы настройки ${kind}`);
  const host = cleanString(input.host, `${kind}.host`, MAX_HOST_LENGTH).toLowerCase();
  if (!HOST.test(host) || host.includes('..')) return fail('Некорректное имя почтового сервера');
  const port = serverPort(input.port);
  const { secure } = input;
  if (kind === 'imap' && secure !== true) return fail('Для IMAP обязательно защищённое TLS-соединение');
  // A missing `secure` is accepted for port 587 alone and becomes false there. On 465 it must be
  // stated.
  if (typeof secure !== 'boolean' && !(secure === undefined && port === 587)) {
    return fail('Выберите TLS или обязательный STARTTLS для SMTP');
  }
  return { host, port, secure: secure === true };
}

/** The ASCII form of a public DNS name; undefined if the value is not one. */
export function mailServerHostname(value: unknown): string | undefined {
  if (typeof value !== 'string' || value.length > MAX_HOST_LENGTH) return undefined;
  const name = value.trim();
  // Refuses parts of a URL, such as the port in `host:993`, before the conversion can interpret
  // them.
  if (/[\s@/:#?\\%[\]]/.test(name)) return undefined;
  // The conversion also turns addresses like "0x7f.1" into their usual form, which is refused below.
  const host = domainToASCII(name.replace(/\.$/, '')).toLowerCase();
  // The length is tested again because Punycode can make a name longer. An unconvertible name
  // comes back empty and fails for lack of a dot.
  const acceptable =
    host.length <= MAX_HOST_LENGTH &&
    host.includes('.') &&
    isIP(host) === 0 &&
    host.split('.').every((label) => DOMAIN_LABEL.test(label));
  return acceptable ? host : undefined;
}

export function personalImapServers(input: unknown): PersonalImapServers {
  if (isRecord(input) && Object.keys(input).length === 3) {
    const imapHost = mailServerHostname(input.imapHost);
    const smtpHost = mailServerHostname(input.smtpHost);
    const { smtpPort } = input;
    if (imapHost && smtpHost && (smtpPort === 465 || smtpPort === 587)) {
      return { imapHost, smtpHost, smtpPort };
    }
  }
  return fail('Укажите имена серверов IMAP и SMTP и выберите порт SMTP 465 или 587.');
}

function serverPort(value: unknown): number {
  // Text such as `993` is converted; `abc` becomes NaN, which is not an integer and is refused.
  const port = typeof value === 'string' ? Number(value) : value;
  const acceptable = typeof port === 'number' && Number.isInteger(port) && port >= 1 && port <= 65_535;
  return acceptable ? port : fail('Некорректный порт сервера');
}
