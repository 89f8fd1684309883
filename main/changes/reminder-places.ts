import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessagePlace, MessageRef } from '../../shared/mail/message.ts';
import type { MailReminderCreation } from '../../shared/reminders/reminder-checks.ts';
import { reminderMailbox } from '../accounts/mailbox-identity.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { isOwnLogin } from './carried-changes.ts';
import { isUniqueNumber } from './numbering.ts';
import { isPending, jobsOf } from './queued-jobs.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    localMailReminders?: StoredReminder[];
  }
}

type LocalLocator = { kind: 'imap'; connectionId: string } & Required<
  Pick<MessageRef, 'folder' | 'uid' | 'uidValidity'>
>;
/** A reminder that this computer keeps. */
export type StoredReminder = MailReminderCreation<LocalLocator> & {
  /** With another login or server, the same UID would be a different message. */
  mailboxIdentity: string;
  revision: number;
  status: 'pending' | 'due';
  unreadMarked?: true;
  notified?: true;
};

/** The new place of the message that had the UID `sourceUid` in its old folder. */
type NewPlace = MessagePlace & { sourceUid: number };

export function remindersOf(profile: ProfileDocument): StoredReminder[] {
  return profile.localMailReminders ?? [];
}

/** Returns the places of all reminders' letters, including reminders stored by the sync service. */
function remindedPlaces(profile: ProfileDocument): StoredReminder['locator'][] {
  return [...remindersOf(profile), ...Object.values(profile.followedReminders ?? {})].map(
    ({ locator }) => locator,
  );
}

/** Keeps the reminders of a mailbox that has the same messages after a different sign-in. */
export function carryReminders(
  profile: ProfileDocument,
  before: MailAccount,
  after: MailAccount,
  hasSameMessage: (locator: StoredReminder['locator']) => boolean = () => true,
): void {
  for (const reminder of remindersOf(profile)) {
    const { locator, mailboxIdentity } = reminder;
    const isOwn = locator.connectionId === before.id && mailboxIdentity === reminderMailbox(before);
    if (isOwn && hasSameMessage(locator)) reminder.mailboxIdentity = reminderMailbox(after);
  }
}

/**
 * Keeps the reminders of an account whose server name or port has changed. It may be the same server, or have taken
 * over the letters with their UIDs. On any other server the reminder finds no letter.
 */
export function carryRemindersToOtherServer(
  profile: ProfileDocument,
  before: MailAccount,
  after: MailAccount,
): void {
  const isSameAddress = before.email.toLowerCase() === after.email.toLowerCase();
  const isSameLogin = before.username === after.username || (isOwnLogin(before) && isOwnLogin(after));
  if (!isSameAddress || !isSameLogin) return;
  carryReminders(profile, before, after, isUniqueNumber);
}

/** Returns true if messages or folders of the account are being moved or will be. */
export function isMoving(profile: ProfileDocument, account: MailAccount): boolean {
  return jobsOf(profile, account).some(
    (job) => isPending(job) && (job.folderChange || job.messages.some(({ target }) => target)),
  );
}

type FromFolder = Pick<MessagePlace, 'folder' | 'uidValidity'>;

/** Updates reminders when their messages are moved. */
export function followMovedMessages(
  profile: ProfileDocument,
  accountId: string,
  from: FromFolder,
  moves: readonly NewPlace[],
): void {
  for (const locator of remindedPlaces(profile)) {
    const move = isIn(locator, accountId, from) && moves.find(({ sourceUid }) => sourceUid === locator.uid);
    if (move) Object.assign(locator, { folder: move.folder, uid: move.uid, uidValidity: move.uidValidity });
  }
}

function isIn(
  locator: StoredReminder['locator'],
  accountId: string,
  { folder, uidValidity }: FromFolder,
): boolean {
  return (
    locator.connectionId === accountId && locator.folder === folder && locator.uidValidity === uidValidity
  );
}

export function followRenamedFolders(
  profile: ProfileDocument,
  accountId: string,
  newPaths: ReadonlyMap<string, string | null>,
): void {
  for (const locator of remindedPlaces(profile)) {
    if (locator.connectionId === accountId) locator.folder = newPaths.get(locator.folder) ?? locator.folder;
  }
}
