import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MailProvider } from './mail-provider.ts';

/** Has `call` done by a provider of its choice. */
type RunOperation = <Result>(
  account: MailAccount,
  call: (mail: MailProvider) => Promise<Result>,
) => Promise<Result>;

/** A provider whose every operation goes through `run`, which decides who serves it and what else happens. */
export function mailProviderThrough(run: RunOperation): MailProvider {
  return {
    testConnection: (account, ...rest) => run(account, (mail) => mail.testConnection(account, ...rest)),
    listFolders: (account, ...rest) => run(account, (mail) => mail.listFolders(account, ...rest)),
    getInboxUnreadCount: (account) => run(account, (mail) => mail.getInboxUnreadCount(account)),
    createMailFolder: (account, ...rest) => run(account, (mail) => mail.createMailFolder(account, ...rest)),
    renameMailFolder: (account, ...rest) => run(account, (mail) => mail.renameMailFolder(account, ...rest)),
    moveMailFolder: (account, ...rest) => run(account, (mail) => mail.moveMailFolder(account, ...rest)),
    deleteMailFolder: (account, ...rest) => run(account, (mail) => mail.deleteMailFolder(account, ...rest)),
    listMessages: (account, ...rest) => run(account, (mail) => mail.listMessages(account, ...rest)),
    listAcrossFolders: (account, ...rest) => run(account, (mail) => mail.listAcrossFolders(account, ...rest)),
    readMessage: (account, ref) => run(account, (mail) => mail.readMessage(account, ref)),
    listThread: (account, ref) => run(account, (mail) => mail.listThread(account, ref)),
    readAttachments: (account, ...rest) => run(account, (mail) => mail.readAttachments(account, ...rest)),
    readAttachment: (account, ref) => run(account, (mail) => mail.readAttachment(account, ref)),
    withRawMessages: (account, ...rest) => run(account, (mail) => mail.withRawMessages(account, ...rest)),
    sendMessage: (account, ...rest) => run(account, (mail) => mail.sendMessage(account, ...rest)),
    fileSentCopy: (account, copy) => run(account, (mail) => mail.fileSentCopy(account, copy)),
    updateFlags: (account, ...rest) => run(account, (mail) => mail.updateFlags(account, ...rest)),
    moveMessage: (account, input) => run(account, (mail) => mail.moveMessage(account, input)),
    batchMessages: (account, ...rest) => run(account, (mail) => mail.batchMessages(account, ...rest)),
    inboxNotificationPage: (account, ...rest) =>
      run(account, (mail) => mail.inboxNotificationPage(account, ...rest)),
    resolveMailReminder: (account, ...rest) =>
      run(account, (mail) => mail.resolveMailReminder(account, ...rest)),
    withArchiveMailbox: (account, ...rest) =>
      run(account, (mail) => mail.withArchiveMailbox(account, ...rest)),
  };
}
