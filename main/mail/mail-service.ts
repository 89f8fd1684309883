import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import { fail } from '../kit/mail-input.ts';
import { testConnection } from './connection-test.ts';
import { countInboxUnread } from './imap/imap-values.ts';
import { withArchiveMailbox } from './mail-archive-window.ts';
import { batchMessages, moveMessage, updateFlags } from './mail-change.ts';
import { withClient } from './mail-connection.ts';
import { createFolder, deleteFolder, listMailFolders, moveFolder, renameFolder } from './mail-folders.ts';
import { listAcrossFolders, listMessages } from './mail-list.ts';
import type { ArchiveMailboxWindow, MailProvider } from './mail-provider.ts';
import { listThread, readAttachments, readMessage, withRawMessages } from './mail-read.ts';
import { type MailServiceContext, mailServiceContext } from './mail-service-context.ts';
import { inboxNotificationPage, resolveMailReminder } from './new-mail.ts';
import { sendMessage } from './smtp/mail-send.ts';

type Arguments<Operation extends keyof MailProvider> = Parameters<MailProvider[Operation]>;

/** The mail provider that speaks IMAP and SMTP itself. It keeps nothing between calls. */
export class MailService implements MailProvider {
  readonly #context: MailServiceContext;

  constructor(dependencies: Partial<MailServiceContext> = {}) {
    this.#context = mailServiceContext(dependencies);
  }

  testConnection(...args: Arguments<'testConnection'>) {
    return testConnection(this.#context, ...args);
  }
  getInboxUnreadCount(account: MailAccount): Promise<number | null> {
    return withClient(this.#context, account, countInboxUnread);
  }

  listMessages(...args: Arguments<'listMessages'>) {
    return listMessages(this.#context, ...args);
  }
  listAcrossFolders(...args: Arguments<'listAcrossFolders'>) {
    return listAcrossFolders(this.#context, ...args);
  }

  listFolders(account: MailAccount, signal?: AbortSignal): Promise<MailFolder[]> {
    return withClient(this.#context, account, listMailFolders, undefined, signal);
  }
  createMailFolder(...[account, input, accessToken]: Arguments<'createMailFolder'>) {
    return withClient(this.#context, account, (client) => createFolder(client, input), accessToken);
  }
  renameMailFolder(...[account, input, accessToken]: Arguments<'renameMailFolder'>) {
    return withClient(this.#context, account, (client) => renameFolder(client, input), accessToken);
  }
  moveMailFolder(...[account, input, accessToken]: Arguments<'moveMailFolder'>) {
    return withClient(this.#context, account, (client) => moveFolder(client, input), accessToken);
  }
  deleteMailFolder(...[account, input, accessToken]: Arguments<'deleteMailFolder'>) {
    return withClient(this.#context, account, (client) => deleteFolder(client, input), accessToken);
  }

  readMessage(...args: Arguments<'readMessage'>) {
    return readMessage(this.#context, ...args);
  }
  readAttachments(...args: Arguments<'readAttachments'>) {
    return readAttachments(this.#context, ...args);
  }
  async readAttachment(...[account, ref]: Arguments<'readAttachment'>) {
    const [attachment] = await this.readAttachments(account, ref, [ref.index]);
    if (!attachment) return fail('Вложение не найдено', 'NOT_FOUND');
    const { size, ...kept } = attachment;
    return kept;
  }
  withRawMessages(...args: Arguments<'withRawMessages'>) {
    return withRawMessages(this.#context, ...args);
  }
  listThread(...args: Arguments<'listThread'>) {
    return listThread(this.#context, ...args);
  }

  sendMessage(...args: Arguments<'sendMessage'>) {
    return sendMessage(this.#context, ...args);
  }

  updateFlags(...args: Arguments<'updateFlags'>) {
    return updateFlags(this.#context, ...args);
  }
  batchMessages(...args: Arguments<'batchMessages'>) {
    return batchMessages(this.#context, ...args);
  }
  moveMessage(...args: Arguments<'moveMessage'>) {
    return moveMessage(this.#context, ...args);
  }
  inboxNotificationPage(...args: Arguments<'inboxNotificationPage'>) {
    return inboxNotificationPage(this.#context, ...args);
  }
  resolveMailReminder(...args: Arguments<'resolveMailReminder'>) {
    return resolveMailReminder(this.#context, ...args);
  }

  withArchiveMailbox<Result>(
    account: MailAccount,
    path: string,
    operation: (window: ArchiveMailboxWindow) => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    return withArchiveMailbox(this.#context, account, path, operation, signal);
  }
}
