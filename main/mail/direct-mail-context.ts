import { createTransport, type SendMailOptions } from 'nodemailer';
import MailComposer from 'nodemailer/lib/mail-composer';
import type { MailAccount, MailProviderKey, OAuthAccount } from '../../shared/accounts/account.ts';
import type { DeliveryResult } from '../../shared/compose/draft.ts';
import { createImapClient, type ImapClient } from './imap/imap-client.ts';
import { KeptConnections } from './imap/kept-connections.ts';
import { type ImapSettings, signInRequired } from './mail-connection.ts';
import type { OutgoingLetter } from './smtp/outgoing-letter.ts';
import type { SmtpOptions, SmtpTransport } from './smtp/smtp-connection.ts';

/** What every mail operation works with. Each function can be replaced. */
export type DirectMailContext = {
  getAccessToken(account: OAuthAccount): Promise<string>;
  /** Hands a token that the server refused back to whoever lent it. False when nobody had lent it. */
  rejectAccessToken(account: MailAccount, token: string): boolean;
  /** Sends for the mailboxes that are served over the Gmail interface. */
  sendGmail?: (account: MailAccount, letter: OutgoingLetter) => Promise<DeliveryResult>;
  createImap(settings: ImapSettings, provider: MailProviderKey): ImapClient;
  /** Those of the last passes over folders. Many folders are looked at one after another. */
  archiveConnections: KeptConnections;
  createTransport(options: SmtpOptions): SmtpTransport;
  composeMail(options: SendMailOptions & { keepBcc?: boolean }): Promise<Buffer>;
};

export function directMailContext(dependencies: Partial<DirectMailContext> = {}): DirectMailContext {
  return {
    getAccessToken: signInRequired,
    rejectAccessToken: () => false,
    createImap: createImapClient,
    archiveConnections: new KeptConnections(),
    createTransport: (options) => createTransport(options),
    composeMail,
    ...dependencies,
  };
}

function composeMail({
  keepBcc = false,
  ...options
}: SendMailOptions & { keepBcc?: boolean }): Promise<Buffer> {
  const message = new MailComposer(options).compile();
  message.keepBcc = keepBcc;
  return message.build();
}
