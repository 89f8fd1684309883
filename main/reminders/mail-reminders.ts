import type { OperationTable } from '../../shared/bridge/operations.ts';
import { notificationPreferences } from '../../shared/notices/notification-preferences.ts';
import { isRecord } from '../../shared/records.ts';
import { LOCAL_MAIL_REMINDER_SCOPE, type RemindedMessage } from '../../shared/reminders/mail-reminder.ts';
import type { MailMutationQueue } from '../changes/mail-mutation-queue.ts';
import { isQuietNow } from '../notices/quiet-now.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import type { createLocalMailReminders } from './local-mail-reminders.ts';
import type { MailReminderNotice } from './reminder-poll.ts';
import type { createDesktopMailReminders } from './service-mail-reminders.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  local: ReturnType<typeof createLocalMailReminders>;
  cloud: ReturnType<typeof createDesktopMailReminders>;
  queue: Pick<MailMutationQueue, 'placeOnServer'>;
  notify(notice: MailReminderNotice): unknown;
  /** The program is about to end: a notice that is marked as shown now would never be seen. */
  isEnding(): boolean;
};

/** All reminders, whoever keeps them: this computer, or the sync service for the mailboxes connected there. */
export function createMailReminders({ load, local, cloud, queue, notify, isEnding }: Dependencies) {
  const keeper = ({ syncOwner }: { syncOwner: string }) =>
    syncOwner === LOCAL_MAIL_REMINDER_SCOPE ? local.operations : cloud.operations;

  /** A letter that was moved a moment ago is asked about at the place that its server knows. */
  async function onServer(message: RemindedMessage): Promise<RemindedMessage> {
    const profile = await load();
    const account = profile.accounts.find(({ id }) => isRecord(message) && id === message.accountId);
    return account ? { ...message, ...queue.placeOnServer(profile, account, message) } : message;
  }

  async function publish(notice: MailReminderNotice): Promise<void> {
    const profile = await load();
    const { syncOwner } = notice;
    if (syncOwner !== LOCAL_MAIL_REMINDER_SCOPE && syncOwner !== profile.sync?.userId) return;
    const { subject, ...silent } = notice;
    await notify(preferencesOf(profile).showPreview ? notice : silent);
  }

  return {
    /** Fails for nothing: what was missed is seen the next time. */
    async poll(isCurrent: () => boolean): Promise<void> {
      const canNotify = (profile: ProfileDocument) => !isEnding() && !isQuietNow(preferencesOf(profile));
      const options = { notify: publish, isCurrent, canNotify };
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
