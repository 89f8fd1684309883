import { isDeepStrictEqual } from 'node:util';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { messagePlace } from '../../shared/mail/message.ts';
import type { MailReminder, MailReminderLocator } from '../../shared/reminders/mail-reminder.ts';
import { createPlaceFinder } from '../changes/message-places.ts';
import { isProvisional } from '../changes/numbering.ts';
import { jobsOf } from '../changes/queued-jobs.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { StoredReminder } from './stored-reminder.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The letters of the sync service's reminders, by the reminder's id. */
    followedReminders?: Record<string, FollowedReminder>;
  }
}

type ImapLocator = MailReminderLocator & { kind: 'imap' };

/**
 * The sync service names the letter of a reminder by the place that it had when the reminder was made. This computer notes
 * where it has moved the letter since.
 */
type FollowedReminder = {
  /** As the service names it. */
  told: ImapLocator;
  /** With the account in place of its connection. */
  locator: StoredReminder['locator'];
};

type Followed = Pick<ProfileDocument, 'followedReminders'>;

/**
 * Begins to follow the letters of the listed reminders, and ends it for others that were followed `before` the list was
 * asked for. Answers whether anything has changed.
 */
export function followReminders(
  profile: ProfileDocument,
  listed: readonly MailReminder[],
  { followedReminders: before = {} }: Followed,
  findAccount: (locator: MailReminderLocator) => MailAccount | undefined,
): boolean {
  const { followedReminders: known = {} } = profile;
  const followed = new Map(Object.entries(known).filter(([id]) => !Object.hasOwn(before, id)));
  for (const { id, locator: told } of listed) {
    const account = findAccount(told);
    if (!account || told.kind !== 'imap') continue;
    const noted = known[id];
    const { kind } = told;
    const { folder, uid, uidValidity } =
      noted && isDeepStrictEqual(noted.told, told) ? noted.locator : presentPlace(profile, account, told);
    // A mailbox that was removed and connected again is another account.
    followed.set(id, { told, locator: { kind, connectionId: account.id, folder, uid, uidValidity } });
  }
  const next = Object.fromEntries(followed);
  if (isDeepStrictEqual(known, next)) return false;
  profile.followedReminders = next;
  return true;
}

/** Another computer has told the service of a place from which this one may have moved the letter a moment ago. */
function presentPlace(profile: ProfileDocument, account: MailAccount, told: ImapLocator): ImapLocator {
  const place = createPlaceFinder(jobsOf(profile, account))(messagePlace(told));
  return isProvisional(place) ? told : { ...told, ...place };
}

/** Where the letter is now, if this computer has moved it since. */
export function findMovedTo(
  { followedReminders = {} }: Followed,
  id: string,
  told: MailReminderLocator,
): ImapLocator | undefined {
  const known = followedReminders[id];
  if (!known || !isDeepStrictEqual(known.told, told)) return undefined;
  const { folder, uid, uidValidity } = known.locator;
  const present = { ...known.told, folder, uid, uidValidity };
  return isDeepStrictEqual(present, told) ? undefined : present;
}

/** Whether the service is yet to be told where a letter has gone. */
export function hasMovedLetters(profile: Followed): boolean {
  return Object.entries(profile.followedReminders ?? {}).some(([id, { told }]) =>
    findMovedTo(profile, id, told),
  );
}

/** The service knows where the letter is by now, under another reminder. The old one is forgotten once it is listed no more. */
export function followUnderNewId(profile: Followed, id: string, newId: string, told: ImapLocator): void {
  const known = profile.followedReminders?.[id];
  if (!known) return;
  profile.followedReminders = { ...profile.followedReminders, [newId]: { told, locator: known.locator } };
}
