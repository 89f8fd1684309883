import type { MailAccount } from '../../shared/accounts/account.ts';
import { UserError } from '../../shared/user-error.ts';
import type { MailProvider } from './mail-provider.ts';

export type MailOperation = keyof MailProvider;
/** Has an operation done. `args` are those after the account. */
export type AskMail = (account: MailAccount, operation: MailOperation, args: unknown[]) => Promise<unknown>;

/** Every operation, and whether its first argument is a message, or names messages of one folder. */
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

/** A provider whose every operation goes through `ask`. */
export function mailProviderThrough(ask: AskMail): MailProvider {
  const names = Object.keys(IS_ABOUT_MESSAGES) as MailOperation[];
  const operations = names.map((operation) => [
    operation,
    (account: MailAccount, ...args: unknown[]) => ask(account, operation, args),
  ]);
  return Object.fromEntries(operations);
}

/** Has `provider` do an operation, and refuses what it lacks. */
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
