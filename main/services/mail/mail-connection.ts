import type { ParsedMail, SimpleParserOptions } from 'mailparser';
import type { SendMailOptions, SentMessageInfo } from 'nodemailer';
import type {
  MailAccount,
  MailProviderKey,
  OAuthAccount,
  PasswordAccount,
} from '../../../shared/accounts/account.ts';
import type { DeliveryResult } from '../../../shared/compose/draft.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { ImapClient } from './imap-client.ts';

/** An account whose servers this computer speaks to itself. */
export type DirectAccount = PasswordAccount | OAuthAccount;

export type Credentials = { user: string; pass: string } | { user: string; accessToken: string };
export type ImapSettings = { host: string; port: number; auth: Credentials };

export type SmtpTransport = {
  sendMail(message: SendMailOptions): Promise<SentMessageInfo>;
  verify(): Promise<true>;
  close(): void;
};

/** A message that is ready to leave, for a mailbox that sends over the Gmail interface. */
export type BuiltMessage = { raw: Buffer; messageId: string; recipients: string[]; inReplyTo: string };

/** What every mail operation works with. Each function can be replaced. */
export type MailServiceContext = {
  getAccessToken(account: OAuthAccount): Promise<string>;
  /** Hands a token that the server refused back to whoever lent it. */
  rejectAccessToken(account: MailAccount, token: string): Promise<void>;
  sendGmail?: (account: MailAccount, message: BuiltMessage) => Promise<DeliveryResult>;
  createImap(settings: ImapSettings, provider: MailProviderKey): ImapClient;
  createTransport(options: object): SmtpTransport;
  parseMail(source: Buffer | string, options: SimpleParserOptions): Promise<ParsedMail>;
  composeMail(options: SendMailOptions & { keepBcc?: boolean }): Promise<Buffer>;
};

/** Runs one operation on a connection of its own, which always ends with it. */
export async function withClient<Result>(
  context: MailServiceContext,
  account: MailAccount,
  operation: (client: ImapClient, account: DirectAccount) => Promise<Result>,
  accessToken?: string,
  signal?: AbortSignal,
): Promise<Result> {
  signal?.throwIfAborted();
  const direct = directAccount(account);
  const auth = await credentials(context, direct, accessToken);
  signal?.throwIfAborted();
  const client = context.createImap({ ...direct.imap, auth }, direct.provider);
  const close = () => client.close();
  signal?.addEventListener('abort', close, { once: true });
  try {
    await client.connect();
    signal?.throwIfAborted();
    return await operation(client, direct);
  } catch (error) {
    // The failure that closing the connection caused says less than the reason for closing it.
    signal?.throwIfAborted();
    throw error;
  } finally {
    if (!signal?.aborted) await client.logout();
    signal?.removeEventListener('abort', close);
  }
}

export function directAccount(account: MailAccount): DirectAccount {
  if (account.imap) return account;
  throw new UserError('Этот почтовый ящик подключён через Velmora Sync.', { code: 'VALIDATION' });
}

async function credentials(
  context: MailServiceContext,
  account: DirectAccount,
  accessToken: string | undefined,
): Promise<Credentials> {
  if (!account.oauth) return { user: account.username, pass: account.password };
  return { user: account.username, accessToken: accessToken ?? (await context.getAccessToken(account)) };
}
