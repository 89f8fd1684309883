import type { MailAccount } from '../../shared/accounts/account.ts';
import type { FormattedMessage } from '../../shared/mail/document.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import type { LocalArchive } from '../archive/local-archive.ts';
import type { Calendar } from '../calendar/calendar.ts';
import { type BroughtMessage, broughtToInbox } from '../changes/brought-to-inbox.ts';
import type { JobEnd } from '../changes/mail-mutation.ts';
import { createMailMutationQueue } from '../changes/mail-mutation-queue.ts';
import { stayingMessages } from '../changes/mail-projection.ts';
import { joinTables } from '../kit/join-tables.ts';
import { mailError } from '../kit/mail-error.ts';
import { createExternalImageLoader } from '../mail/letter/external-images.ts';
import type { BatchInput, BatchResult, MailProvider } from '../mail/mail-provider.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { QueuedProfileStore } from '../profile/profile-store.ts';
import type { FileDialogs } from '../shell/desktop-shell.ts';
import { createAttachmentOperations } from './attachment-operations.ts';
import { createChangeExecution } from './change-execution.ts';
import { createChangeSubmission } from './change-submission.ts';
import { createFolderAppearanceOperations } from './folder-appearance-operations.ts';
import { createFolderOperations } from './folder-operations.ts';
import { createImageOperations } from './image-operations.ts';
import { createListingOperations } from './listing-operations.ts';
import type { MailboxRoutes } from './mailbox-route.ts';
import { createMessageOperations } from './message-operations.ts';
import { createRecentImages } from './recent-images.ts';

/**
 * The rules of all computers of a person meet a new letter at the same moment. Asked by two within a few milliseconds,
 * Dovecot now and then files a copy for each.
 */
const SPREAD_MS = 3_000;

type Dependencies = MailboxRoutes & {
  store: QueuedProfileStore;
  /** Answers in place of the servers where it can. */
  localArchive: Pick<LocalArchive, 'mail' | 'folders' | 'summary' | 'returnedLetters'> & {
    sync: Pick<LocalArchive['sync'], 'invalidateFolderCatalog' | 'wake'>;
  };
  offlineMail: { save(message: FormattedMessage): Promise<void> };
  /** Takes in the invitations of letters. */
  calendar: Pick<Calendar, 'importBuffer'>;
  dialogs: FileDialogs;
  accountsChanged: (accountId?: string) => void;
  /** The user has yet to choose between two versions of the settings that the devices share. */
  hasSharedSettingsConflict: (profile: ProfileDocument) => boolean;
  /** The folders that the sync service files new letters of an account into. */
  sharedRuleDestinations: (accountId: string) => Promise<string[]>;
  /** After the server has carried out a queued change of folders. */
  folderSettled: () => void;
  /** What a folder is called now that another computer may have renamed. */
  renamedFolder: (accountId: string, path: string) => Promise<string | undefined>;
};

/** The mail as notices and rules use it. */
export type NotificationMail = Pick<MailProvider, 'inboxNotificationPage'> & {
  /** What this program has moved to the inbox of late, or is about to. */
  broughtToInbox(account: MailAccount): Promise<BroughtMessage[]>;
  /** Which of these letters had been in the mailbox before, and were only moved to the inbox. */
  returnedLetters(account: MailAccount, letters: readonly MessageSummary[]): Promise<ReadonlySet<number>>;
  /** Answers once the change is queued. `onEnd` hears what became of it on the server. */
  batchMessages(account: MailAccount, batch: BatchInput, onEnd: (end: JobEnd) => void): Promise<BatchResult>;
};

/** All that the user does with messages and folders, and the queue that brings it to the servers. */
export function createMailbox(dependencies: Dependencies) {
  const { store, mailboxRoute, remoteMail, localArchive, offlineMail, calendar } = dependencies;
  const { dialogs, accountsChanged, folderSettled, hasSharedSettingsConflict } = dependencies;
  const { load, mutate } = store;
  const { mail } = localArchive;
  const { execute, carriedOutAt, markUnread } = createChangeExecution({
    mailboxRoute,
    remoteMail,
    archiveSync: localArchive.sync,
    reflectQueuedMutation: mail.reflectQueuedMutation,
  });
  const queue = createMailMutationQueue({
    load,
    mutate,
    execute,
    describeError: mailError,
    changed: accountsChanged,
    folderSettled,
    renamedFolder: dependencies.renamedFolder,
    server: remoteMail,
  });
  const folders = createFolderOperations({
    load,
    mail,
    queue,
    archivedFolders: localArchive.folders,
    carriedOutAt,
    sharedRuleDestinations: dependencies.sharedRuleDestinations,
  });
  const changes = createChangeSubmission({
    load,
    queue,
    seedFolderCatalog: folders.seedFolderCatalog,
    archivedSummary: localArchive.summary,
  });
  const recentImageMessages = createRecentImages();
  const shared = { ...store, mail, queue, carriedOutAt, accountsChanged, recentImageMessages };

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
  /** The mail as background work uses it: what it changes is queued like the user's own changes. */
  const notificationMail: NotificationMail = {
    // Whoever has just dealt with a new letter wants no notice of it, and no rule that undoes it.
    async inboxNotificationPage(account, ...rest) {
      const page = await mail.inboxNotificationPage(account, ...rest);
      if (page.messages.length === 0) return page;
      return { ...page, messages: stayingMessages(page.messages, account, await load(), queue) };
    },
    returnedLetters: localArchive.returnedLetters,
    broughtToInbox: async (account) => broughtToInbox(queue.jobsFor(await load(), account)),
    async batchMessages(account, batch, onEnd) {
      const { destination } = batch;
      const profile = await load();
      const projected = destination && queue.projectedFolder(profile, account, destination);
      const isAlone = !profile.sync?.token || account.cloudConnection !== undefined;
      const result = await changes.submitMessageBatch(
        account,
        { ...batch, ...(projected && { destination: projected }), ...(!isAlone && { othersDoIt: true }) },
        new Map(),
        { onEnd, ...(!isAlone && { pause: Math.random() * SPREAD_MS }) },
      );
      accountsChanged(account.id);
      return result;
    },
  };
  /** Of a letter as listings show it, for whoever forwards it. */
  const readAttachments: MailProvider['readAttachments'] = async (account, ref, ...rest) => {
    const place = queue.placeOnServer(await load(), account, ref);
    return mail.readAttachments(account, { ...ref, ...place }, ...rest);
  };
  return {
    operations,
    queue,
    notificationMail,
    readAttachments,
    /** The letter of a due reminder, which its user may have read a moment ago. */
    async markUnread(...letter: Parameters<typeof markUnread>): ReturnType<typeof markUnread> {
      const result = await markUnread(...letter);
      const [account, place] = letter;
      // It is unread all the same when this can't be written, and listings say so two minutes later.
      if (result.ok) await queue.noteFlags(account, place, { read: false }).catch(() => {});
      return result;
    },
  };
}
