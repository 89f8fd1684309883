import { createHash, randomBytes } from 'node:crypto';
import type { MailAccess } from '../../main/mail/access/mail-access.ts';
import { createMailService } from '../../main/mail/service/mail-service.ts';
import type { PasswordAccount } from '../../shared/accounts/account.ts';
import type { MailServers } from '../../shared/accounts/presets.ts';
import { isRecord } from '../../shared/records.ts';
import { errorCode } from '../../shared/user-error.ts';
import { Refusal } from '../stand-ins/forms.ts';
import type { MailConnection } from './connections.ts';

export type TokenGrant = { accessToken: string; expiresAt: number };

/** The mail features of the service, and the mail servers that it can reach. Tests may change them while the service runs. */
export type MailSettings = {
  providers: ('outlook' | 'yandex' | 'gmail')[];
  /** The service's own server settings for mail domains. */
  domains: Record<string, MailServers>;
  personalImap: boolean;
  outlookWorkEnabled: boolean;
  batchImapEnrollment: boolean;
  enrollmentPaused: boolean;
  mailReminders: boolean;
  translationLanguages: string[];
  /** Returns the text with a mark for the target language instead of a real translation. */
  translate: (text: string, language: string) => string;
  /** Whether rules may move all mail of one contact. */
  contactFolderRules: boolean;
  /** The existing mailboxes by address, with their real servers. */
  mailboxes: Map<string, PasswordAccount>;
  /** Carries out mail operations in these mailboxes. */
  mail: MailAccess;
  lendToken: (email: string) => TokenGrant;
  /** Carries out a queued change at Gmail and returns its result. */
  changeGmail: (email: string, operation: string, input: object) => unknown;
  /** Sends a letter from a Gmail mailbox; Gmail keeps the copy itself. */
  sendFromGmail: (email: string, source: Buffer) => unknown;
  /** One in this many queued changes isn't finished at once, so that the client has to ask for its result. */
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

/** The ids under which the service is registered at the providers. */
export const CLIENT_IDS: Record<Exclude<MailConnection['provider'], 'custom'>, string> = {
  outlook: '6b1f0c56-5d0e-4a3b-9a53-0f6f1f0a7c11',
  yandex: 'velmora-sync-yandex',
  gmail: 'velmora-sync.apps.gmail',
};

/** Checks the sign-in to a mailbox, as a client would. */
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

/** Returns a hash by which clients recognise that their saved settings are those of the domain. */
export function profileFingerprint(domain: string, { imap, smtp }: MailServers): string {
  if (imap.port === 993 && smtp.port === 587 && !smtp.secure)
    return sha256([1, domain, imap.host, smtp.host]);
  const mode = smtp.secure ? 'tls' : 'starttls';
  return sha256([3, domain, imap.host, imap.port, smtp.host, smtp.port, mode]);
}

/** Returns the name under which a mailbox's local archive was kept before it was connected. */
export const archiveMailboxId = (login: string, { host, port }: { host: string; port: number }): string =>
  sha256([login, host, port, true]);
