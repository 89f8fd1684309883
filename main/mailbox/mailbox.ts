import type { MailAccount } from '../../shared/accounts/account.ts';
import type { FormattedMessage } from '../../shared/mail/document.ts';
import type { MessageSummary, MutationSummary } from '../../shared/mail/message.ts';
import type { LocalArchive } from '../archive/local-archive.ts';
import type { JobEnd } from '../changes/mail-mutation.ts';
import { createMailMutationQueue } from '../changes/mail-mutation-queue.ts';
import { unmovedMessages } from '../changes/mail-projection.ts';
import { joinTables } from '../kit/join-tables.ts';
import { mailError } from '../kit/mail-error.ts';
import type { BatchInput, BatchResult, MailAccess } from '../mail/access/mail-access.ts';
import { createExternalImageLoader } from '../mail/letter/external-images.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { QueuedProfileStore } from '../profile/profile-store.ts';
import type { FileDialogs } from '../shell/desktop-shell.ts';
import { type CalendarImport, createAttachmentOperations } from './attachment-operations.ts';
import { createChangeExecution } from './change-execution.ts';
import { createChangeSubmission } from './change-submission.ts';
import { createFolderAppearanceOperations } from './folder-appearance-operations.ts';
import { createFolderOperations } from './folder-operations.ts';
import { createImageOperations } from './image-operations.ts';
import { createListingOperations } from './listing-operations.ts';
import type { MailboxRoutes } from './mailbox-route.ts';
import { createMessageOperations } from './message-operations.ts';
import { createRecentImages } from './recent-images.ts';

type Dependencies = MailboxRoutes & {
  store: QueuedProfileStore;
  /** Used instead of the servers if possible. */
  localArchive: Pick<LocalArchive, 'mail' | 'folders' | 'summary' | 'returnedLetters'> & {
    sync: Pick<LocalArchive['sync'], 'invalidateFolderCatalog' | 'wake'>;
  };
  offlineMail: { save(message: FormattedMessage): Promise<void> };
  calendar: CalendarImport;
  dialogs: FileDialogs;
  accountsChanged: (accountId?: string) => void;
  /** Returns true until the user has chosen between two versions of the shared settings. */
  hasSharedSettingsConflict: (profile: ProfileDocument) => boolean;
  /** Returns the folders into which rules of the sync service move the account's new letters. */
  sharedRuleDestinations: (accountId: string) => Promise<string[]>;
  /** Called after the server has carried out a queued folder change. */
  folderSettled: () => void;
  /** Returns the new name of a folder that another computer may have renamed. */
  renamedFolder: (accountId: string, path: string) => Promise<string | undefined>;
};

/** The mail operations for notifications and rules. */
export type NotificationMail = Pick<MailAccess, 'inboxNotificationPage'> & {
  /** Leaves out letters that the user has just moved: away, or back to the inbox. No notification or rule concerns them. */
  unmovedLetters(account: MailAccount, letters: readonly MessageSummary[]): Promise<MessageSummary[]>;
  /** Returns which of these letters were in the mailbox before and were only moved back to the inbox. */
  returnedLetters(account: MailAccount, letters: readonly MessageSummary[]): Promise<ReadonlySet<number>>;
  /** Resolves when the change is queued. `onEnd` receives the server's result. */
  batchMessages(
    account: MailAccount,
    batch: BatchInput,
    onEnd: (end: JobEnd) => void,
    summaries: ReadonlyMap<number, MutationSummary>,
  ): Promise<BatchResult>;
};

/** Creates all operations on messages and folders, and the queue that carries them out on the servers. */
export function createMailbox(dependencies: Dependencies) {
  const { store, mailboxRoute, remoteMail, requireAnswer, localArchive, offlineMail, calendar } =
    dependencies;
  const { dialogs, accountsChanged, folderSettled, hasSharedSettingsConflict } = dependencies;
  const { load, mutate } = store;
  const { mail } = localArchive;
  const { execute, markUnread } = createChangeExecution({
    mailboxRoute,
    remoteMail,
    archiveSync: localArchive.sync,
    reflectQueuedMutation: mail.reflectQueuedMutation,
    renamedFolder: dependencies.renamedFolder,
  });
  const queue = createMailMutationQueue({
    load,
    mutate,
    execute,
    describeError: mailError,
    changed: accountsChanged,
    folderSettled,
    server: remoteMail,
    requireAnswer,
  });
  const folders = createFolderOperations({
    load,
    mail,
    queue,
    archivedFolders: localArchive.folders,
    sharedRuleDestinations: dependencies.sharedRuleDestinations,
  });
  const changes = createChangeSubmission({
    load,
    queue,
    seedFolderCatalog: folders.seedFolderCatalog,
    archivedSummary: localArchive.summary,
  });
  const recentImageMessages = createRecentImages();
  const shared = { ...store, mail, queue, accountsChanged, recentImageMessages };

  const operations = joinTables(
    folders.operations,
    createFolderAppearanceOperations(shared),
    createListingOperations(shared),
    createMessageOperations({ ...shared, changes, offlineMail }),
    createAttachmentOperations({ ...shared, remoteMail, dialogs, calendar }),
    createImageOperations({
      ...shared,
      hasSharedSettingsConflict,
      loadImage: createExternalImageLoader(),
    }),
  );
  const unmovedLetters: NotificationMail['unmovedLetters'] = async (account, letters) =>
    letters.length > 0 ? unmovedMessages(letters, account, await load(), queue) : [];
  /** The mail operations for background work. Its changes are queued like the user's own. */
  const notificationMail: NotificationMail = {
    async inboxNotificationPage(account, ...rest) {
      const page = await mail.inboxNotificationPage(account, ...rest);
      return { ...page, messages: await unmovedLetters(account, page.messages) };
    },
    unmovedLetters,
    returnedLetters: localArchive.returnedLetters,
    async batchMessages(account, batch, onEnd, summaries) {
      const { destination } = batch;
      const profile = await load();
      const projected = destination && queue.projectedFolder(profile, account, destination);
      // Another computer may have the same rules and move the letters at the same moment. The sync service carries out
      // its changes one after the other.
      const othersDoIt = account.cloudConnection === undefined;
      const result = await changes.submitMessageBatch(
        account,
        { ...batch, ...(projected && { destination: projected }), ...(othersDoIt && { othersDoIt }) },
        summaries,
        { onEnd },
      );
      accountsChanged(account.id);
      return result;
    },
  };
  /** Reads the attachments of a listed letter, for forwarding. */
  const readAttachments: MailAccess['readAttachments'] = async (account, ref, ...rest) => {
    const place = queue.placeOnServer(await load(), account, ref);
    return mail.readAttachments(account, { ...ref, ...place }, ...rest);
  };
  return {
    operations,
    queue,
    notificationMail,
    readAttachments,
    markUnread,
  };
}
