import type { SendMailOptions } from 'nodemailer';
import type { MailAccount, OAuthAccount } from '../../../shared/accounts/account.ts';
import type { MailProviderKey } from '../../../shared/accounts/presets.ts';
import type { DeliveryResult } from '../../../shared/compose/draft.ts';
import { createImapClient } from '../imap/create-imap-client.ts';
import type { ImapClient } from '../imap/imap-client.ts';
import { KeptConnections } from '../imap/kept-connections.ts';
import { ListedLetters } from '../list/listed-letters.ts';
import type { ComposeMail, OutgoingLetter } from '../smtp/outgoing-letter.ts';
import type { SmtpOptions, SmtpTransport } from '../smtp/smtp-transport.ts';
import { signInRequired } from './direct-account.ts';
import type { ImapSettings } from './server-settings.ts';

/** The dependencies of all mail operations. Each function can be replaced. */
export type MailServiceContext = {
  getAccessToken(account: OAuthAccount): Promise<string>;
  /**
   * Replaces a token that the server has refused. Returns false if the token isn't the only cause; fails if the user
   * has to sign in again.
   */
  rejectAccessToken(account: MailAccount, token: string): Promise<boolean>;
  /** Sends letters for mailboxes that use the Gmail API. */
  sendGmail?: (account: MailAccount, letter: OutgoingLetter) => Promise<DeliveryResult>;
  createImap(settings: ImapSettings, provider: MailProviderKey): ImapClient;
  connections: KeptConnections;
  listedLetters: ListedLetters;
  createTransport(options: SmtpOptions): SmtpTransport | Promise<SmtpTransport>;
  composeMail: ComposeMail;
};

export function mailServiceContext(dependencies: Partial<MailServiceContext> = {}): MailServiceContext {
  return {
    getAccessToken: signInRequired,
    rejectAccessToken: async () => false,
    createImap: createImapClient,
    connections: new KeptConnections(),
    listedLetters: new ListedLetters(),
    createTransport,
    composeMail,
    ...dependencies,
  };
}

// Loaded on demand, because the library takes 8 MB of memory and is rarely needed.
async function createTransport(options: SmtpOptions): Promise<SmtpTransport> {
  const library = await import('nodemailer');
  return library.createTransport(options);
}

async function composeMail({
  keepBcc = false,
  ...options
}: SendMailOptions & { keepBcc?: boolean }): Promise<Buffer> {
  const { default: MailComposer } = await import('nodemailer/lib/mail-composer');
  const message = new MailComposer(options).compile();
  message.keepBcc = keepBcc;
  return message.build();
}
