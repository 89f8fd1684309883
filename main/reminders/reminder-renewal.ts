import { randomUUID } from 'node:crypto';
import type { MailReminder } from '../../shared/reminders/mail-reminder.ts';
import { errorCode } from '../../shared/user-error.ts';
import { sameJson } from '../kit/input/json-document.ts';
import { isPauseOver } from '../kit/waiting/pause-over.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { SyncSession } from '../sync/session/sync-session.ts';
import { findMovedTo, followUnderNewId } from './followed-reminders.ts';

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  /** Sends a request to the sync service. `path` starts with the reminder's id. */
  ask(session: SyncSession, method: 'POST' | 'DELETE', path: string, body: object): Promise<unknown>;
};

const PAUSE_MS = 10 * 60_000;

/**
 * Sets reminders again after this computer has moved their letters. When a reminder is due, the service and other
 * devices find the letter only at the place that the service knows.
 */
export function createReminderRenewal({ load, mutate, ask }: Dependencies) {
  /** When to retry after a failure, by reminder id and revision. */
  const pauses = new Map<string, number>();
  /** Maps replaced reminders to their new ids, because the page may still show the old ones. */
  const renewed = new Map<string, { revision: number; newId: string }>();

  async function renew(
    session: SyncSession,
    reminder: MailReminder,
    known: MailReminder[],
  ): Promise<boolean> {
    const { id, revision, status, dueAt, subject, locator: told } = reminder;
    const locator = findMovedTo(await load(), id, told);
    if (!locator || !isPauseOver(pauses.get(`${id}:${revision}`) ?? 0, PAUSE_MS)) return false;
    // If the answer to an earlier attempt was lost, the new reminder may exist already. Then the old one is deleted
    // even if both are due by now.
    const made = known.find((other) => other.dueAt === dueAt && sameJson(other.locator, locator));
    if (!made && status !== 'pending') return false;
    const newId = made?.id ?? randomUUID();
    // Stored before the request, because its answer may be lost or the letter moved again meanwhile.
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
      // Another device has just changed the reminder. Its change is kept, and the new reminder is deleted.
      if (errorCode(error) === 'mail_reminder_conflict') {
        await ask(session, 'DELETE', `/${newId}`, { revision: 1 });
      }
      throw error;
    });
    renewed.set(id, { revision, newId });
    return true;
  }

  /** Converts a reminder from an outdated list to its replacement. */
  function present<Input extends { id: string; revision?: number }>(input: Input): Input {
    const next = renewed.get(input.id);
    if (!next || (input.revision ?? next.revision) !== next.revision) return input;
    return present({ ...input, id: next.newId, ...(input.revision !== undefined && { revision: 1 }) });
  }

  return {
    /** Returns whether the list has changed. */
    async setAtNewPlaces(session: SyncSession, listed: readonly MailReminder[]): Promise<boolean> {
      const known = [...listed];
      let hasChanged = false;
      for (const reminder of listed) {
        try {
          hasChanged = (await renew(session, reminder, known)) || hasChanged;
        } catch (error) {
          hasChanged = true;
          // Stops if the service is unavailable. The next list tries again.
          if (errorCode(error) === 'mail_reminders_unavailable') break;
          pauses.set(`${reminder.id}:${reminder.revision}`, Date.now() + PAUSE_MS);
        }
      }
      return hasChanged;
    },

    present,
  };
}
