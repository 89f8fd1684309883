/*
 * Lists the calls for connecting, disconnecting and sharing mailboxes as pairs of input and result
 * types. Both connect calls resolve to a public account, and sharing takes a list of account ids
 * plus the sync owner.
 */
import type { PersonalImapServers, PublicMailAccount } from '../accounts/account.ts';
import { operation } from '../bridge/operation.ts';

export type ConnectCloudMailboxInput = {
  provider: 'outlook' | 'yandex' | 'gmail';
  /** The account to connect or reconnect; missing for a new one. */
  accountId?: string;
  email?: string;
  displayName?: string;
  /** Only for Outlook. */
  mailbox?: 'personal' | 'work';
};

/**
 * `password` and `servers` are independent options, so a reconnect can name an account without
 * repeating its password.
 */
export type ConnectManagedImapInput = {
  accountId?: string;
  email?: string;
  /** If missing, the stored password is used. */
  password?: string;
  displayName?: string;
  servers?: PersonalImapServers;
  login?: { imapUsername?: string; smtpUsername?: string };
};

export type ShareableMailbox = { id: string; email: string; displayName: string };
/**
 * Callers check `status` for each mailbox, because one may fail while others connect. `error?:
 * undefined` lets them read `error` before narrowing the type.
 */
export type MailboxShareResult = { accountId: string } & (
  | { status: 'connected' | 'already-connected'; error?: undefined }
  | { status: 'failed'; error: string }
);

export const connectedOperations = {
  connectCloudMailbox: operation<ConnectCloudMailboxInput, PublicMailAccount>(),
  connectManagedImapMailbox: operation<ConnectManagedImapInput, PublicMailAccount>(),
  cancelCloudMailboxAuth: operation<void, void>(),
  disconnectCloudMailbox: operation<{ accountId: string }, void>(),
  listShareableMailboxes: operation<void, ShareableMailbox[]>(),
  shareMailboxes: operation<{ accountIds: string[]; syncOwner: string }, MailboxShareResult[]>(),
};
