import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { MailReminder } from '../../shared/reminders/mail-reminder.ts';
import { errorCode } from '../../shared/user-error.ts';
import { isPauseOver } from '../kit/pause-over.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { SyncSession } from '../sync/sync-session.ts';
import { findMovedTo, followUnderNewId } from './followed-reminders.ts';

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  /** Of the sync service; `path` begins with the id of the reminder. */
  ask(session: SyncSession, method: 'POST' | 'DELETE', path: string, body: object): Promise<unknown>;
};

const PAUSE_MS = 10 * 60_000;

/**
 * Sets reminders anew whose letters this computer has moved. At its time the service marks a letter as unread, and other
 * devices open it, only where the service knows it to be.
 */
export function createReminderRenewal({ load, mutate, ask }: Dependencies) {
  /** When to try again what has failed, by id and revision. */
  const pauses = new Map<string, number>();
  /** Under which id a reminder goes on whose old one is still in a list that the user looks at. */
  const renewed = new Map<string, { revision: number; newId: string }>();

  async function renew(
    session: SyncSession,
    reminder: MailReminder,
    known: MailReminder[],
  ): Promise<boolean> {
    const { id, revision, status, dueAt, subject, locator: told } = reminder;
    const locator = findMovedTo(await load(), id, told);
    if (!locator || !isPauseOver(pauses.get(`${id}:${revision}`) ?? 0, PAUSE_MS)) return false;
    // An answer may have been lost. Then the old one is taken away even when the time of both has come.
    const made = known.find((other) => other.dueAt === dueAt && isDeepStrictEqual(other.locator, locator));
    if (!made && status !== 'pending') return false;
    const newId = made?.id ?? randomUUID();
    // Noted first: the letter may move on before the answer comes, or when it is lost.
    await mutate((profile) => followUnderNewId(profile, id, newId, locator));
    if (!made) {
      await ask(session, 'POST', '', {
        id: newId,
        dueAt,
        locator,
        ...(subject !== undefined && { subject }),
      });
      known.push({ ...reminder, id: newId, revision: 1, locator });
    }
    await ask(session, 'DELETE', `/${id}`, { revision }).catch(async (error: unknown) => {
      // Another device has changed it just now, and that counts.
      if (errorCode(error) === 'mail_reminder_conflict') {
        await ask(session, 'DELETE', `/${newId}`, { revision: 1 });
      }
      throw error;
    });
    renewed.set(id, { revision, newId });
    return true;
  }

  /** The reminder that the user means who looks at a list from before. */
  function present<Input extends { id: string; revision?: number }>(input: Input): Input {
    const next = renewed.get(input.id);
    if (!next || (input.revision ?? next.revision) !== next.revision) return input;
    return present({ ...input, id: next.newId, ...(input.revision !== undefined && { revision: 1 }) });
  }

  return {
    /** Answers whether the list is another one now. */
    async setAtNewPlaces(session: SyncSession, listed: readonly MailReminder[]): Promise<boolean> {
      const known = [...listed];
      let hasChanged = false;
      for (const reminder of listed) {
        try {
          hasChanged = (await renew(session, reminder, known)) || hasChanged;
        } catch (error) {
          hasChanged = true;
          // The next list makes it good. Nobody waits here for a service that doesn't answer.
          if (errorCode(error) === 'mail_reminders_unavailable') break;
          pauses.set(`${reminder.id}:${reminder.revision}`, Date.now() + PAUSE_MS);
        }
      }
      return hasChanged;
    },

    present,
  };
}
