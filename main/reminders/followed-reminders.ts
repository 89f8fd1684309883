import type { MailAccount } from '../../shared/accounts/account.ts';
import { messagePlace } from '../../shared/mail/message.ts';
import type { MailReminder, MailReminderLocator } from '../../shared/reminders/mail-reminder.ts';
import { latestPath } from '../changes/folder-paths.ts';
import { createPlaceFinder } from '../changes/message-places.ts';
import { isProvisional } from '../changes/numbering.ts';
import { jobsOf } from '../changes/queued-jobs.ts';
import type { StoredReminder } from '../changes/reminder-places.ts';
import { sameJson } from '../kit/input/json-document.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The letters of the sync service's reminders, by reminder id. */
    followedReminders?: Record<string, FollowedReminder>;
  }
}

type ImapLocator = MailReminderLocator & { kind: 'imap' };

/**
 * The sync service knows only the place where a letter was when its reminder was set. This record keeps the place to
 * which this computer has moved it since.
 */
type FollowedReminder = {
  /** The place known to the service. */
  told: ImapLocator;
  /** The present place, with the account id instead of the connection id. */
  locator: StoredReminder['locator'];
};

type Followed = Pick<ProfileDocument, 'followedReminders'>;

/**
 * Updates the followed letters from a new list of reminders. Reminders missing from the list are dropped only if they
 * were in `before`, the state when the list was requested. Returns whether anything has changed.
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
      noted && sameJson(noted.told, told) ? noted.locator : presentPlace(profile, account, told);
    // A mailbox that was removed and connected again has another account id.
    followed.set(id, { told, locator: { kind, connectionId: account.id, folder, uid, uidValidity } });
  }
  const next = Object.fromEntries(followed);
  if (sameJson(known, next)) return false;
  profile.followedReminders = next;
  return true;
}

/** The service may have this place from another computer, while this one has moved the letter since. */
function presentPlace(profile: ProfileDocument, account: MailAccount, told: ImapLocator): ImapLocator {
  const jobs = jobsOf(profile, account);
  const place = createPlaceFinder(jobs, (folder) => latestPath(jobs, [], folder))(messagePlace(told));
  return isProvisional(place) ? told : { ...told, ...place };
}

/** The letter's present place, if this computer has moved it since. */
export function findMovedTo(
  { followedReminders = {} }: Followed,
  id: string,
  told: MailReminderLocator,
): ImapLocator | undefined {
  const known = followedReminders[id];
  if (!known || !sameJson(known.told, told)) return undefined;
  const { folder, uid, uidValidity } = known.locator;
  const present = { ...known.told, folder, uid, uidValidity };
  return sameJson(present, told) ? undefined : present;
}

/** Whether the service doesn't know yet where a letter was moved. */
export function hasMovedLetters(profile: Followed): boolean {
  return Object.entries(profile.followedReminders ?? {}).some(([id, { told }]) =>
    findMovedTo(profile, id, told),
  );
}

/**
 * Records that a new reminder with the letter's present place replaces an old one. The old record is dropped when the
 * service no longer lists it.
 */
export function followUnderNewId(profile: Followed, id: string, newId: string, told: ImapLocator): void {
  const known = profile.followedReminders?.[id];
  if (!known) return;
  profile.followedReminders = { ...profile.followedReminders, [newId]: { told, locator: known.locator } };
}
