import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { MailReminder } from '../../shared/reminders/mail-reminder.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { SyncSession } from '../sync/sync-session.ts';
import { findMovedTo, followUnderNewId } from './followed-reminders.ts';

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  /** Of the sync service; `path` begins with the id of the reminder. */
  ask(session: SyncSession, method: 'POST' | 'DELETE', path: string, body: object): Promise<unknown>;
};

/**
 * Sets reminders anew whose letters this computer has moved. At its time the service marks a letter as unread, and other
 * devices open it, only where the service knows it to be.
 */
export function createReminderRenewal({ load, mutate, ask }: Dependencies) {
  /** Reminders that stay as they are, by id and revision: the service has refused the other one. */
  const refused = new Set<string>();

  async function renew(
    session: SyncSession,
    { id, revision, status, dueAt, subject, locator: told }: MailReminder,
    listed: readonly MailReminder[],
  ): Promise<boolean> {
    const locator = findMovedTo(await load(), id, told);
    const isToCome = status === 'pending' && Date.parse(dueAt) > Date.now();
    if (!locator || !isToCome || refused.has(`${id}:${revision}`)) return false;
    // An answer may have been lost.
    const made = listed.find((other) => other.dueAt === dueAt && isDeepStrictEqual(other.locator, locator));
    const newId = made?.id ?? randomUUID();
    if (!made) {
      await ask(session, 'POST', '', {
        id: newId,
        dueAt,
        locator,
        ...(subject !== undefined && { subject }),
      });
    }
    await mutate((profile) => followUnderNewId(profile, id, newId, locator));
    await ask(session, 'DELETE', `/${id}`, { revision }).catch(async (error: unknown) => {
      // Another device has changed it just now, and that counts.
      if (errorCode(error) === 'mail_reminder_conflict') {
        await ask(session, 'DELETE', `/${newId}`, { revision: 1 });
      }
      throw error;
    });
    return true;
  }

  /** Answers whether the list is another one now. */
  return async (session: SyncSession, listed: readonly MailReminder[]): Promise<boolean> => {
    let hasChanged = false;
    for (const reminder of listed) {
      try {
        hasChanged = (await renew(session, reminder, listed)) || hasChanged;
      } catch (error) {
        // Any other failure is made good with the next list.
        if (errorCode(error) !== 'mail_reminders_unavailable')
          refused.add(`${reminder.id}:${reminder.revision}`);
        hasChanged = true;
      }
    }
    return hasChanged;
  };
}
