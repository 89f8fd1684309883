/*
 * Builds the mailbox operations for tests on top of one given mail access, with inert replacements
 * for the services around it. `createMailboxRoutes` leads to that access, `createMailbox` combines
 * the routes with the store, and the result adds shortcuts for the queue's status and a folder's
 * messages. Callers can replace single dependencies through the third parameter.
 */
import type { MailAccess } from '../main/mail/access/mail-access.ts';
import { createMailbox } from '../main/mailbox/mailbox.ts';
import { createMailboxRoutes } from '../main/mailbox/mailbox-route.ts';
import type { MailAccount } from '../shared/accounts/account.ts';
import type { ProfileInMemory } from './profile-in-memory.ts';

/** Never used, because no mailbox here is connected through the sync service. */
const connectedMailboxes = {
  cloudMail: {} as Parameters<typeof createMailboxRoutes>[0]['cloudMail'],
  gatewayMail: {},
  // Rejects, so that a test which strays to this route fails visibly.
  gmailMail: () => Promise.reject(new Error('There is no Gmail.')),
};

/** Returns the page's operations on messages and folders in one run of the program, for any server. */
export function openMailPage(
  store: ProfileInMemory,
  mail: MailAccess,
  {
    folderCountsAskedAt = () => Date.now(),
    ...others
  }: Partial<Parameters<typeof createMailbox>[0]> & { folderCountsAskedAt?: () => number } = {},
) {
  const signIn = { accessToken: async () => '', refuseToken: async () => {} };
  const routes = createMailboxRoutes({
    load: store.load,
    // Whatever account is asked for, the answer is the same `mail`.
    directMail: () => async () => mail,
    mailOAuth: signIn,
    microsoftOAuth: signIn,
    ...connectedMailboxes,
    onArrival() {},
  });
  // `others` is spread last, so a caller's values win. They replace whole entries: a caller that
  // passes `localArchive` also loses `folderCountsAskedAt` from the object below.
  const { operations, queue, notificationMail, readAttachments } = createMailbox({
    sharedRuleDestinations: async () => [],
    ...routes,
    store,
    localArchive: {
      mail: {
        ...routes.remoteMail,
        withLocalAttachment: async () => null,
        folderCountsAskedAt,
        reflectQueuedMutation: async () => {},
      },
      folders: async () => [],
      summary: async () => null,
      returnedLetters: async () => new Set(),
      sync: { invalidateFolderCatalog() {}, wake() {} },
    },
    offlineMail: { save: async () => {} },
    calendar: { importBuffer: async () => Promise.reject(new Error('There is no calendar.')) },
    folderSettled() {},
    renamedFolder: async () => undefined,
    dialogs: { open: async () => [], save: async () => undefined },
    accountsChanged: () => {},
    hasSharedSettingsConflict: () => false,
    ...others,
  });
  return {
    ...operations,
    queue,
    notificationMail,
    readAttachments,
    // Loads the store at each call, so the status reflects what is saved at that moment.
    status: async () => queue.status(await store.load()),
    /** Lists the newest messages of one folder by its path. */
    async list({ id }: MailAccount, folder: string) {
      // The empty cursor starts at the beginning of the list.
      const query = { accountId: id, folder, exactFolder: true, cursor: {}, preferLive: true };
      return (await operations.listMessages(query)).messages;
    },
  };
}
