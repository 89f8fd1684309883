import type { MailAccount } from '../../shared/accounts/account.ts';
import { UserError } from '../../shared/user-error.ts';
import type { MailProvider } from './mail-provider.ts';

export type MailOperation = keyof MailProvider;
/** Runs a mail operation. `args` are the arguments after the account. */
export type AskMail = (account: MailAccount, operation: MailOperation, args: unknown[]) => Promise<unknown>;

/** All operations, and whether their first argument is a message or names messages of one folder. */
export const IS_ABOUT_MESSAGES: Record<MailOperation, boolean> = {
  testConnection: false,
  listFolders: false,
  getInboxUnreadCount: false,
  createMailFolder: false,
  renameMailFolder: false,
  moveMailFolder: false,
  deleteMailFolder: false,
  listMessages: false,
  listAcrossFolders: false,
  readMessage: true,
  listThread: true,
  readAttachments: true,
  readAttachment: true,
  withRawMessages: false,
  sendMessage: false,
  fileSentCopy: false,
  updateFlags: true,
  moveMessage: true,
  batchMessages: true,
  inboxNotificationPage: false,
  resolveMailReminder: false,
  withArchiveMailbox: false,
};

/** Creates a provider that passes every operation to `ask`. */
export function mailProviderThrough(ask: AskMail): MailProvider {
  const names = Object.keys(IS_ABOUT_MESSAGES) as MailOperation[];
  const operations = names.map((operation) => [
    operation,
    (account: MailAccount, ...args: unknown[]) => ask(account, operation, args),
  ]);
  return Object.fromEntries(operations);
}

/** Runs an operation of `provider`. Fails if the provider doesn't have it. */
export async function perform<Operation extends string>(
  provider: { [Name in Operation]?: unknown },
  account: MailAccount,
  operation: Operation,
  args: unknown[],
): Promise<unknown> {
  const carryOut = provider[operation];
  if (typeof carryOut === 'function') return carryOut.call(provider, account, ...args);
  throw new UserError('Эта операция пока недоступна для подключённого ящика.', {
    code: 'MAIL_CLOUD_UNSUPPORTED',
  });
}
