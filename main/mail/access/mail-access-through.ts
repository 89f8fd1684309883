import type { MailAccount } from '../../../shared/accounts/account.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { MailAccess } from './mail-access.ts';

export type MailOperation = keyof MailAccess;
/** The arguments after the account. */
type Args<Name extends MailOperation> =
  Parameters<MailAccess[Name]> extends [MailAccount, ...infer Rest] ? Rest : never;
/** Runs a mail operation. */
export type AskMail = <Name extends MailOperation>(
  account: MailAccount,
  operation: Name,
  args: Args<Name>,
) => Promise<unknown>;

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
  batchMessages: true,
  inboxNotificationPage: false,
  resolveMailReminder: false,
  withArchiveMailbox: false,
};

/** Returns all operations. Each is passed to `ask`. */
export function mailAccessThrough(ask: AskMail): MailAccess {
  const names = Object.keys(IS_ABOUT_MESSAGES) as MailOperation[];
  const operations = names.map((operation) => [
    operation,
    (account: MailAccount, ...args: Args<MailOperation>) => ask(account, operation, args),
  ]);
  return Object.fromEntries(operations);
}

/** Runs an operation. Fails if this way to the mailbox doesn't have it. */
export async function perform<Name extends MailOperation>(
  access: Partial<MailAccess>,
  account: MailAccount,
  operation: Name,
  args: Args<Name>,
): Promise<unknown> {
  const carryOut = access[operation] as ((...all: unknown[]) => Promise<unknown>) | undefined;
  if (carryOut) return carryOut.call(access, account, ...args);
  throw new UserError('Эта операция пока недоступна для подключённого ящика.', {
    code: 'MAIL_CLOUD_UNSUPPORTED',
  });
}
