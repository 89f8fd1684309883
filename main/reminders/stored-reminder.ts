import type { MailAccount } from '../../shared/accounts/account.ts';
import { isFolderPath, isUid, isUidValidity, type MessageRef } from '../../shared/mail/message.ts';
import { isRecord } from '../../shared/records.ts';
import { LOCAL_MAIL_REMINDER_SCOPE, type MailReminder } from '../../shared/reminders/mail-reminder.ts';
import { validMailReminderId } from '../../shared/reminders/reminder-checks.ts';
import { mailReminderError } from '../../shared/reminders/reminder-errors.ts';
import { reminderMailbox } from '../accounts/mailbox-identity.ts';
import { remindersOf, type StoredReminder } from '../changes/reminder-places.ts';
import { withMethodEpoch } from '../mail/access/method-reference.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

type LocalLocator = StoredReminder['locator'];
export type ReminderPlace = Omit<LocalLocator, 'kind' | 'connectionId'> &
  Pick<MessageRef, 'accountId' | 'methodEpoch'>;

export function entryOf(profile: ProfileDocument, id: unknown): StoredReminder {
  if (!validMailReminderId(id)) throw mailReminderError('mail_reminder_invalid');
  const entry = remindersOf(profile).find((known) => known.id === id);
  if (!entry) throw mailReminderError('mail_reminder_not_found');
  return entry;
}

/** The reminder's account, if it still opens the same mailbox. The sign-in may have moved to the sync service. */
export function findValidAccount(
  { accounts }: ProfileDocument,
  { locator, mailboxIdentity }: StoredReminder,
): MailAccount | undefined {
  const account = accounts.find(({ id }) => id === locator.connectionId);
  return account && reminderMailbox(account) === mailboxIdentity ? account : undefined;
}

export function validAccount(profile: ProfileDocument, entry: StoredReminder): MailAccount {
  const account = findValidAccount(profile, entry);
  if (!account) throw mailReminderError('mail_reminder_stale');
  return account;
}

export function readPlace(message: unknown): LocalLocator {
  const { accountId, folder, uid, uidValidity, methodEpoch } = isRecord(message) ? message : {};
  const isPlace =
    typeof accountId === 'string' &&
    isFolderPath(folder) &&
    folder.isWellFormed() &&
    isUid(uid) &&
    isUidValidity(uidValidity) &&
    methodEpoch === undefined;
  if (!isPlace) throw mailReminderError('mail_reminder_invalid');
  return { kind: 'imap', connectionId: accountId, folder, uid, uidValidity };
}

export const sameMessage = (one: LocalLocator, other: LocalLocator) =>
  one.connectionId === other.connectionId &&
  one.folder === other.folder &&
  one.uid === other.uid &&
  one.uidValidity === other.uidValidity;

export function placeOf(
  { accounts }: ProfileDocument,
  { locator: { connectionId, folder, uid, uidValidity } }: StoredReminder,
): ReminderPlace {
  const connection = accounts.find(({ id }) => id === connectionId)?.cloudConnection;
  const place = { accountId: connectionId, folder, uid, uidValidity };
  return withMethodEpoch(place, connection?.methodEpoch);
}

export function noticeOf({ id, subject }: StoredReminder) {
  return { syncOwner: LOCAL_MAIL_REMINDER_SCOPE, id, ...(subject !== undefined && { subject }) };
}

export function publicReminder(entry: StoredReminder): MailReminder {
  const { id, revision, dueAt, status, locator, subject, unreadMarked } = entry;
  return {
    id,
    revision,
    dueAt,
    status,
    locator,
    ...(subject !== undefined && { subject }),
    ...(status === 'due' && unreadMarked && { unreadMarked }),
  };
}
