/*
 * Routes each reminder operation to the local reminders or to those of the sync service, depending
 * on the owner named in the input, and polls both sides together. Both sides report due reminders
 * through one publishing function, which applies the user's notification settings. A letter for a
 * new reminder is first converted to its place on the server.
 */
import type { OperationTable } from '../../shared/bridge/operations.ts';
import { notificationPreferences } from '../../shared/notices/notification-preferences.ts';
import { isRecord } from '../../shared/records.ts';
import { LOCAL_MAIL_REMINDER_SCOPE, type RemindedMessage } from '../../shared/reminders/mail-reminder.ts';
import type { MailMutationQueue } from '../changes/mail-mutation-queue.ts';
import type { MailReminderNotice } from '../notices/desktop-notices.ts';
import { isQuietNow } from '../notices/quiet-now.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import type { createLocalMailReminders } from './local-mail-reminders.ts';
import type { createDesktopMailReminders } from './service-mail-reminders.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  local: ReturnType<typeof createLocalMailReminders>;
  cloud: ReturnType<typeof createDesktopMailReminders>;
  queue: Pick<MailMutationQueue, 'placeOnServer'>;
  notify(notice: MailReminderNotice): unknown;
  /** Whether the program is closing. A notification marked as shown now would never be seen. */
  isEnding(): boolean;
};

/** Combines the reminders of this computer with those of the sync service for connected mailboxes. */
export function createMailReminders({ load, local, cloud, queue, notify, isEnding }: Dependencies) {
  // Any owner other than the local scope goes to the service's reminders, which check it against
  // the session themselves.
  const keeper = ({ syncOwner }: { syncOwner: string }) =>
    syncOwner === LOCAL_MAIL_REMINDER_SCOPE ? local.operations : cloud.operations;

  /** Converts a letter's place in the list to its present place on the server, which differs while a move is queued. */
  async function onServer(message: RemindedMessage): Promise<RemindedMessage> {
    // The message is checked at run time because it may not have its declared shape. If no account
    // matches, it goes on unchanged.
    const profile = await load();
    const account = profile.accounts.find(({ id }) => isRecord(message) && id === message.accountId);
    return account ? { ...message, ...queue.placeOnServer(profile, account, message) } : message;
  }

  // The profile is loaded again for each notice, since the user may have signed out or changed the
  // settings after the poll began. A notice for another user is dropped.
  async function publish(notice: MailReminderNotice): Promise<void> {
    const profile = await load();
    const { syncOwner } = notice;
    if (syncOwner !== LOCAL_MAIL_REMINDER_SCOPE && syncOwner !== profile.sync?.userId) return;
    const { subject, ...silent } = notice;
    // Without previews the subject is left out of the notice altogether, so `notify` can't show
    // it.
    await notify(preferencesOf(profile).showPreview ? notice : silent);
  }

  return {
    /** Never rejects. A failed poll is repeated later. */
    async poll(isCurrent: () => boolean): Promise<void> {
      // Passed on as a function, so that each side can test it again on the profile it is about to
      // change and not only when the poll starts.
      const canNotify = (profile: ProfileDocument) => !isEnding() && !isQuietNow(preferencesOf(profile));
      const options = { notify: publish, isCurrent, canNotify };
      // With `allSettled`, a failure on one side neither stops the other nor reaches the caller.
      await Promise.allSettled([local.poll(options), cloud.poll(options)]);
    },
    operations: {
      listMailReminders: (input) => keeper(input).listMailReminders(input),
      async createMailReminder(input) {
        return keeper(input).createMailReminder({ ...input, message: await onServer(input.message) });
      },
      updateMailReminder: (input) => keeper(input).updateMailReminder(input),
      deleteMailReminder: (input) => keeper(input).deleteMailReminder(input),
      openMailReminder: (input) => keeper(input).openMailReminder(input),
    } satisfies Partial<OperationTable>,
  };
}

const preferencesOf = ({ notificationPreferences: stored, accounts }: ProfileDocument) =>
  notificationPreferences(stored, accounts);
