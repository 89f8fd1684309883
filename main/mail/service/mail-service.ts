import { fail } from '../../kit/input/mail-input.ts';
import type { MailAccess } from '../access/mail-access.ts';
import { batchMessages, updateFlags } from '../change/mail-change.ts';
import {
  createFolder,
  deleteFolder,
  listMailFolders,
  moveFolder,
  renameFolder,
} from '../change/mail-folders.ts';
import { countInboxUnread } from '../imap/imap-values.ts';
import { listAcrossFolders, listMessages } from '../list/mail-list.ts';
import { inboxNotificationPage } from '../list/new-mail.ts';
import { withArchiveMailbox } from '../read/mail-archive-window.ts';
import { listThread, readAttachments, readMessage, withRawMessages } from '../read/mail-read.ts';
import { resolveMailReminder } from '../read/mail-reminder.ts';
import { sendMessage } from '../smtp/mail-send.ts';
import { fileSentCopy } from '../smtp/sent-folder.ts';
import { testConnection } from './connection-test.ts';
import { withClient } from './mail-connection.ts';
import { type MailServiceContext, mailServiceContext } from './mail-service-context.ts';

export function createMailService(dependencies: Partial<MailServiceContext> = {}): MailAccess {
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
