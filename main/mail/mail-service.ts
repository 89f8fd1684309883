import { fail } from '../kit/input/mail-input.ts';
import { testConnection } from './connection-test.ts';
import { countInboxUnread } from './imap/imap-values.ts';
import { withArchiveMailbox } from './mail-archive-window.ts';
import { batchMessages, updateFlags } from './mail-change.ts';
import { withClient } from './mail-connection.ts';
import { createFolder, deleteFolder, listMailFolders, moveFolder, renameFolder } from './mail-folders.ts';
import { listAcrossFolders, listMessages } from './mail-list.ts';
import type { MailProvider } from './mail-provider.ts';
import { listThread, readAttachments, readMessage, withRawMessages } from './mail-read.ts';
import { resolveMailReminder } from './mail-reminder.ts';
import { type MailServiceContext, mailServiceContext } from './mail-service-context.ts';
import { inboxNotificationPage } from './new-mail.ts';
import { sendMessage } from './smtp/mail-send.ts';
import { fileSentCopy } from './smtp/sent-folder.ts';

export function createMailService(dependencies: Partial<MailServiceContext> = {}): MailProvider {
  const context = mailServiceContext(dependencies);
  const here =
    <Input extends unknown[], Result>(operation: (context: MailServiceContext, ...input: Input) => Result) =>
    (...input: Input) =>
      operation(context, ...input);

  return {
    testConnection: here(testConnection),
    getInboxUnreadCount: (account) => withClient(context, account, countInboxUnread, { onlyReads: true }),

    listFolders: (account, signal) =>
      withClient(context, account, listMailFolders, { signal, onlyReads: true }),
    createMailFolder: (account, input) =>
      withClient(context, account, (client) => createFolder(client, input)),
    renameMailFolder: (account, input) =>
      withClient(context, account, (client) => renameFolder(client, input)),
    moveMailFolder: (account, input) => withClient(context, account, (client) => moveFolder(client, input)),
    deleteMailFolder: (account, input) =>
      withClient(context, account, (client) => deleteFolder(client, input)),

    listMessages: here(listMessages),
    listAcrossFolders: here(listAcrossFolders),
    readMessage: here(readMessage),
    listThread: here(listThread),
    readAttachments: here(readAttachments),
    async readAttachment(account, ref) {
      const [attachment] = await readAttachments(context, account, ref, [ref.index]);
      if (!attachment) return fail('Вложение не найдено', 'NOT_FOUND');
      const { size, ...kept } = attachment;
      return kept;
    },
    withRawMessages: here(withRawMessages),
    withArchiveMailbox: here(withArchiveMailbox),
    inboxNotificationPage: here(inboxNotificationPage),
    resolveMailReminder: here(resolveMailReminder),

    sendMessage: here(sendMessage),
    fileSentCopy: here(fileSentCopy),
    updateFlags: here(updateFlags),
    batchMessages: here(batchMessages),
  };
}

export type MailService = ReturnType<typeof createMailService>;
