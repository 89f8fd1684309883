import type { MailAccount } from '../../shared/accounts/account.ts';
import { UserError } from '../../shared/user-error.ts';
import type { MailProvider } from '../mail/mail-provider.ts';
import {
  guardLiveMailOperation,
  sameMethodEpoch,
  staleMethodRef,
  stampLiveMailResult,
} from '../mail/method-reference.ts';
import type { ProfileStore } from '../profile/profile-document.ts';

type Operation = keyof MailProvider;
type AnyOperation = (account: MailAccount, ...args: unknown[]) => Promise<unknown>;

/** The Gmail interface, for mailboxes that the sync service signs in to. */
export type GmailMail = Partial<MailProvider> & {
  /** Has a refused access token replaced. */
  noteAccessFailure(account: MailAccount, error: unknown): Promise<void>;
};

type Dependencies = Pick<ProfileStore, 'load'> & {
  /** Speaks IMAP and SMTP. */
  directMail: MailProvider;
  /** The sync service performs the operations of its Yandex and IMAP mailboxes itself. */
  gatewayMail?: Partial<MailProvider>;
  gmailMail?: GmailMail;
};

const OPERATIONS: Record<Operation, true> = {
  testConnection: true,
  listFolders: true,
  getInboxUnreadCount: true,
  createMailFolder: true,
  renameMailFolder: true,
  moveMailFolder: true,
  deleteMailFolder: true,
  listMessages: true,
  listAcrossFolders: true,
  readMessage: true,
  listThread: true,
  readAttachments: true,
  readAttachment: true,
  withRawMessages: true,
  sendMessage: true,
  updateFlags: true,
  moveMessage: true,
  batchMessages: true,
  inboxNotificationPage: true,
  resolveMailReminder: true,
  withArchiveMailbox: true,
};

/**
 * The mail servers of all accounts behind one provider: each operation goes to whatever serves its account. References
 * of an earlier sign-in method are refused, and what a connected mailbox answers is marked with its current one.
 */
export function createLiveMail({ load, directMail, gatewayMail, gmailMail }: Dependencies): MailProvider {
  const operations = Object.keys(OPERATIONS) as Operation[];
  return Object.fromEntries(
    operations.map((operation) => [
      operation,
      (account: MailAccount, ...args: unknown[]) => route(operation, account, args),
    ]),
  ) as MailProvider;

  async function route(operation: Operation, account: MailAccount, args: unknown[]): Promise<unknown> {
    guardLiveMailOperation(account, operation, args);
    if (!account.cloudConnection) return call(directMail, operation, account, args);
    const provider = providerOf(account);
    if (provider?.[operation]) {
      const result = await call(provider, operation, account, args);
      if (operation === 'inboxNotificationPage' && provider !== directMail) await assertSameMethod(account);
      return stampLiveMailResult(account, operation, result);
    }
    // The message is composed here and only leaves over the Gmail interface.
    if (provider === gmailMail && gmailMail && operation === 'sendMessage') {
      return call(directMail, operation, account, args);
    }
    throw unsupportedOperation();
  }

  function providerOf({ provider }: MailAccount): Partial<MailProvider> | undefined {
    if (provider === 'outlook') return directMail;
    return provider === 'gmail' ? gmailMail : gatewayMail;
  }

  async function call(
    provider: Partial<MailProvider>,
    operation: Operation,
    account: MailAccount,
    args: unknown[],
  ): Promise<unknown> {
    const run = provider[operation] as AnyOperation;
    if (provider !== gmailMail) return run.call(provider, account, ...args);
    return invokeGmail(gmailMail, account, () => run.call(provider, account, ...args));
  }

  /** New mail is announced for the mailbox as it is now, not as it was when the server was asked. */
  async function assertSameMethod({ id, provider, cloudConnection }: MailAccount): Promise<void> {
    if (cloudConnection?.methodEpoch === undefined) return;
    const { accounts } = await load();
    const now = accounts.find((account) => account.id === id && account.provider === provider);
    const same =
      now?.cloudConnection?.status === 'connected' &&
      now.cloudConnection.id === cloudConnection.id &&
      now.cloudConnection.ownerId === cloudConnection.ownerId &&
      sameMethodEpoch(cloudConnection, now.cloudConnection.methodEpoch);
    if (!same) throw staleMethodRef();
  }
}

/** Runs a call of the Gmail interface. When its token was refused, a new one is fetched in the background. */
export async function invokeGmail<Result>(
  gmailMail: Pick<GmailMail, 'noteAccessFailure'>,
  account: MailAccount,
  call: () => Promise<Result>,
): Promise<Result> {
  try {
    return await call();
  } catch (error) {
    gmailMail.noteAccessFailure(account, error).catch(() => {});
    throw error;
  }
}

export function unsupportedOperation(): UserError {
  return new UserError('Эта операция пока недоступна для подключённого ящика.', {
    code: 'MAIL_CLOUD_UNSUPPORTED',
  });
}
