import type { MailAccount } from '../../shared/accounts/account.ts';
import { errorCode } from '../../shared/user-error.ts';
import { joinTables } from '../kit/join-tables.ts';
import type { MailAccess } from '../mail/access/mail-access.ts';
import type { OutgoingLetter } from '../mail/smtp/outgoing-letter.ts';
import { createArchiveFeed } from './archive-feed.ts';
import { createFolderList } from './folder-list.ts';
import { createGmailChanges } from './gmail-changes.ts';
import type { AskGmail } from './gmail-client.ts';
import { listThread } from './gmail-conversation.ts';
import { allMail, folderSummary } from './gmail-folders.ts';
import { createGmailInbox, ordinaryInbox } from './gmail-inbox.ts';
import { inboxUnreadCount, listPage } from './gmail-listing.ts';
import { type BeginOperation, createGmailOperations, type OperationDependencies } from './gmail-operation.ts';
import { createQueuedChanges } from './gmail-queued-changes.ts';
import { createGmailReading } from './gmail-reading.ts';
import { createGmailReminders } from './gmail-reminders.ts';
import { sendRawMessage } from './gmail-sending.ts';
import { inboxNotificationPage } from './notification-page.ts';

type Listing = Pick<
  MailAccess,
  | 'testConnection'
  | 'listThread'
  | 'inboxNotificationPage'
  | 'listFolders'
  | 'getInboxUnreadCount'
  | 'listMessages'
  | 'listAcrossFolders'
>;

/** Serves Gmail mailboxes through the Gmail API. The sync service holds their sign-in. */
export function createGmail(dependencies: OperationDependencies) {
  const { begin, noteAccessFailure, numbersOf, testConnection, close } = createGmailOperations(dependencies);
  const folders = createFolderList();
  const shared = { begin, numbersOf, folders };
  const inbox = createGmailInbox(shared);
  const execute = createQueuedChanges(shared);

  /** Reports refused tokens by itself, for callers that don't. */
  const beginReporting: BeginOperation = async (account, access) => {
    const operation = await begin(account, access);
    const ask: AskGmail = (endpoint, request) =>
      operation.ask(endpoint, request).catch((error) => {
        void noteAccessFailure(account, error);
        throw error;
      });
    return { ...operation, ask };
  };

  const listing: Listing = {
    testConnection,
    listThread: (account, ref) => listThread(shared, account, ref),
    inboxNotificationPage: (account, ...rest) => inboxNotificationPage(begin, account, ...rest),

    async listFolders(account, signal) {
      const list = await folders.read(await begin(account, { signal }));
      const paths = new Set(list.map(({ path }) => path));
      return list.map((folder) => folderSummary(folder, paths));
    },
    getInboxUnreadCount: async (account) => inboxUnreadCount(await begin(account)),

    async listMessages(account, options, signal) {
      if (ordinaryInbox(options)) return inbox.listInbox(account, options, signal);
      const operation = await begin(account, { signal });
      const list = async () => {
        const folder = await folders.find(operation, options.folder, options.exactFolder);
        return listPage(shared, operation, folder, options);
      };
      return list().catch((error: unknown) => {
        // Gmail's error for a label that was deleted elsewhere.
        if (errorCode(error) !== 'GMAIL_API_INVALID') throw error;
        folders.forget(account);
        return list();
      });
    },

    /** Gmail can list all mail in one request, so all folders are one scope. */
    async listAcrossFolders(account, { positions, ...options }, signal) {
      const { path } = allMail;
      const position = positions.get(path);
      const operation = await begin(account, { signal });
      if (position === null) {
        const inboxUnread = options.inboxStatus ? await inboxUnreadCount(operation) : null;
        return { pages: [{ path, position }], inboxUnread };
      }
      const page = await listPage(shared, operation, allMail, { ...options, position });
      return { pages: [{ path, position, page }], inboxUnread: page.inboxUnread ?? null };
    },
  };

  const sending = {
    noteAccessFailure,
    sendRawMessage: (account: MailAccount, letter: OutgoingLetter) => sendRawMessage(begin, account, letter),
    async executeQueuedMutation(...change: Parameters<typeof execute>) {
      try {
        return await execute(...change);
      } finally {
        inbox.forget(change[0]);
      }
    },
  };

  return {
    /** Composing letters, filing them and storing drafts are done by other modules. */
    mail: joinTables(listing, createGmailReading(shared), createGmailChanges(shared), sending),
    archiveSource: createArchiveFeed({ ...shared, begin: beginReporting }),
    reminders: createGmailReminders({ ...shared, begin: beginReporting }),

    async close(): Promise<void> {
      inbox.close();
      await close();
    },
  };
}
