import { createHash, randomBytes } from 'node:crypto';
import type { MailServers } from '../../main/accounts/sign-in-servers.ts';
import type { MailProvider } from '../../main/mail/mail-provider.ts';
import { createMailService } from '../../main/mail/mail-service.ts';
import type { PasswordAccount } from '../../shared/accounts/account.ts';
import { isRecord } from '../../shared/records.ts';
import { errorCode } from '../../shared/user-error.ts';
import { Refusal } from '../stand-ins/forms.ts';
import type { MailConnection } from './connections.ts';

export type TokenGrant = { accessToken: string; expiresAt: number };

/** What the service offers for mail, and what it finds outside. A test may change it while the service runs. */
export type MailSettings = {
  providers: ('outlook' | 'yandex' | 'gmail')[];
  /** The service's own profile of a mail domain, by domain. */
  domains: Record<string, MailServers>;
  personalImap: boolean;
  outlookWorkEnabled: boolean;
  batchImapEnrollment: boolean;
  enrollmentPaused: boolean;
  mailReminders: boolean;
  translationLanguages: string[];
  /** Nobody here knows languages: the text comes back with a mark of the wanted one. */
  translate: (text: string, language: string) => string;
  /** Whether rules may file all mail of one contact. */
  contactFolderRules: boolean;
  /** Mailboxes that exist, by address, with the servers that really have them. */
  mailboxes: Map<string, PasswordAccount>;
  /** Does the mail operations of those mailboxes. */
  mail: MailProvider;
  lendToken: (email: string) => TokenGrant;
  /** Carries a queued change out at Gmail and gives its result. */
  changeGmail: (email: string, operation: string, input: object) => unknown;
  /** Sends a letter from a mailbox at Gmail, which keeps its copy itself. */
  sendFromGmail: (email: string, source: Buffer) => unknown;
  /** One queued change in so many is not done at once: its client has to ask how it has ended. */
  changesInTime: number;
};

const HOUR = 60 * 60 * 1000;

export function createMailSettings(now: () => number): MailSettings {
  return {
    providers: ['outlook', 'yandex', 'gmail'],
    domains: {},
    personalImap: true,
    outlookWorkEnabled: true,
    batchImapEnrollment: true,
    enrollmentPaused: false,
    mailReminders: true,
    translationLanguages: ['ru', 'en', 'de'],
    translate: (text, language) => `[${language}] ${text}`,
    contactFolderRules: true,
    mailboxes: new Map(),
    mail: createMailService(),
    lendToken: () => ({ accessToken: randomBytes(32).toString('base64url'), expiresAt: now() + HOUR }),
    changeGmail: () => ({ missingIds: [] }),
    sendFromGmail: () => undefined,
    changesInTime: Number.POSITIVE_INFINITY,
  };
}

/** The clients that the service is registered with at the providers. */
export const CLIENT_IDS: Record<Exclude<MailConnection['provider'], 'custom'>, string> = {
  outlook: '6b1f0c56-5d0e-4a3b-9a53-0f6f1f0a7c11',
  yandex: 'velmora-sync-yandex',
  gmail: 'velmora-sync.apps.gmail',
};

/** Tries the sign-in of a mailbox, as a client would. */
export async function verifyLogin({ mail }: MailSettings, login: PasswordAccount): Promise<void> {
  try {
    await mail.testConnection(login);
  } catch (error) {
    const isRefused = isRecord(error) && error.authenticationFailed === true;
    const isLate = isRecord(error) && errorCode(error.cause) === 'ETIMEDOUT';
    if (isRefused) throw new Refusal(409, 'mail_imap_credentials_invalid');
    throw new Refusal(409, isLate ? 'mail_imap_verification_timeout' : 'mail_account_verification_failed');
  }
}

const sha256 = (parts: unknown[]) => createHash('sha256').update(JSON.stringify(parts)).digest('hex');

/** By this a client sees that the settings it has saved are those of the domain's profile. */
export function profileFingerprint(domain: string, { imap, smtp }: MailServers): string {
  if (imap.port === 993 && smtp.port === 587 && !smtp.secure)
    return sha256([1, domain, imap.host, smtp.host]);
  const mode = smtp.secure ? 'tls' : 'starttls';
  return sha256([3, domain, imap.host, imap.port, smtp.host, smtp.port, mode]);
}

/** The name under which local archives of the same mailbox were kept before it was connected. */
export const archiveMailboxId = (login: string, { host, port }: { host: string; port: number }): string =>
  sha256([login, host, port, true]);
