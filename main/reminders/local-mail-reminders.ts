import type { MailAccount } from '../../shared/accounts/account.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import type { MessagePlace } from '../../shared/mail/message.ts';
import type { JsonRecord } from '../../shared/records.ts';
import {
  mailReminderCreation,
  mailReminderRevision,
  mailReminderUpdate,
} from '../../shared/reminders/reminder-checks.ts';
import { mailReminderError } from '../../shared/reminders/reminder-errors.ts';
import { errorCode } from '../../shared/user-error.ts';
import { reminderMailbox } from '../accounts/mailbox-identity.ts';
import { isPresentNumber } from '../changes/numbering.ts';
import { isMoving, remindersOf, type StoredReminder } from '../changes/reminder-places.ts';
import { isFinal } from '../changes/retry.ts';
import { sameJson } from '../kit/input/json-document.ts';
import { isFolderMissing } from '../kit/mail-refusal.ts';
import { isPauseOver } from '../kit/waiting/pause-over.ts';
import type { MailReminderNotice } from '../notices/desktop-notices.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import type { ReminderPoll } from './reminder-poll.ts';
import {
  entryOf,
  findValidAccount,
  noticeOf,
  placeOf,
  publicReminder,
  type ReminderPlace,
  readPlace,
  sameMessage,
  validAccount,
} from './stored-reminder.ts';

const MAX_REMINDERS = 200;
const LATEST_MS = 365 * 86_400_000;
const AT_ONCE = 4;
const RETRY_MS = 60_000;
const SERVER_MS = 22_000;
const MISSING: readonly unknown[] = ['NOT_FOUND', 'FOLDER_MISSING', 'STALE_MAILBOX', 'mail_reminder_stale'];

type Dependencies = ProfileStore & {
  /** Rejects if the message no longer exists. */
  resolve(account: MailAccount, ref: ReminderPlace, signal: AbortSignal): Promise<unknown>;
  markUnread(account: MailAccount, ref: ReminderPlace, signal: AbortSignal): Promise<{ ok: boolean }>;
  /** Finds a letter whose UID has changed because the mailbox is now read in another way. */
  findPresentPlace(
    account: MailAccount,
    ref: ReminderPlace,
    signal: AbortSignal,
  ): Promise<MessagePlace | undefined>;
  now?(): number;
};

/** Reminders in mailboxes that this computer connects to directly. */
export function createLocalMailReminders({
  load,
  mutate,
  resolve,
  markUnread,
  findPresentPlace,
  now = Date.now,
}: Dependencies) {
  const processing = new Set<string>();
  const retries = new Map<string, { revision: number; at: number }>();

  function requireDeadline(dueAt: string): void {
    const time = Date.parse(dueAt);
    if (time <= now() || time > now() + LATEST_MS) throw mailReminderError('mail_reminder_invalid');
  }

  /** The entry to change. Fails if it has changed since the page loaded it, or the poll is processing it. */
  function entryToChange(profile: ProfileDocument, input: JsonRecord): StoredReminder {
    const entry = entryOf(profile, input.id);
    if (mailReminderRevision(input) !== entry.revision || processing.has(entry.id)) {
      throw mailReminderError('mail_reminder_conflict');
    }
    return entry;
  }

  async function processDue(
    due: StoredReminder,
    { notify, isCurrent, canNotify }: ReminderPoll,
    unreachable: Set<string>,
  ): Promise<void> {
    const { id, revision, locator } = due;
    if (processing.has(id) || unreachable.has(locator.connectionId)) return;
    processing.add(id);
    try {
      const profile = await load();
      const entry = remindersOf(profile).find((known) => known.id === id);
      if (!isCurrent() || entry?.revision !== revision || entry.status !== 'pending') return;
      const message = placeOf(profile, entry);
      const outcome = await bringBack(profile, entry, message);
      if (outcome === 'later' || outcome === 'unreachable') {
        pause(entry);
        if (outcome === 'unreachable') unreachable.add(locator.connectionId);
        return;
      }
      const notice = await mutate((changed): MailReminderNotice | undefined => {
        const stored = entryOf(changed, id);
        stored.status = 'due';
        // Without the message, no notification is shown.
        if (outcome === 'gone' || !findValidAccount(changed, stored)) return undefined;
        stored.unreadMarked = true;
        if (canNotify(changed)) stored.notified = true;
        return { ...noticeOf(stored), message, showNative: stored.notified === true, refreshMailbox: true };
      });
      retries.delete(id);
      if (notice) await notify(notice);
    } finally {
      processing.delete(id);
    }
  }

  /**
   * Marks the message as unread. `later` and `unreachable` mean that it should be tried again; with `unreachable`,
   * the server didn't answer.
   */
  async function bringBack(
    profile: ProfileDocument,
    entry: StoredReminder,
    message: ReminderPlace,
  ): Promise<'marked' | 'gone' | 'later' | 'unreachable'> {
    try {
      const account = validAccount(profile, entry);
      const { ok } = await markUnread(account, message, AbortSignal.timeout(SERVER_MS));
      // An unconfirmed change counts like a missing answer.
      return ok ? 'marked' : 'unreachable';
    } catch (error) {
      if (isMissing(error)) return mayStillMove(await load(), entry.id, message) ? 'later' : 'gone';
      return isFinal(error) ? 'later' : 'unreachable';
    }
  }

  async function findMessage(id: string): Promise<ReminderPlace> {
    const profile = await load();
    const entry = entryOf(profile, id);
    const account = validAccount(profile, entry);
    const message = placeOf(profile, entry);
    // The sync service can't check this. A missing message is noticed when it is opened.
    if (account.cloudConnection) return message;
    try {
      await resolve(account, message, AbortSignal.timeout(SERVER_MS));
    } catch (error) {
      throw isMissing(error) ? mailReminderError('mail_reminder_stale') : error;
    }
    validAccount(await load(), entry);
    return message;
  }

  /**
   * Updates reminders whose message UIDs have changed. This can't wait, because the stored copy with the old UIDs is
   * deleted after a while.
   */
  async function followToNewNumbers({ isCurrent }: ReminderPoll, unreachable: Set<string>): Promise<void> {
    const profile = await load();
    for (const entry of remindersOf(profile)) {
      const { id, locator } = entry;
      const account = findValidAccount(profile, entry);
      if (!isCurrent() || !account || isPresentNumber(account, locator) || isPaused(entry)) continue;
      if (unreachable.has(account.id)) continue;
      try {
        const signal = AbortSignal.timeout(SERVER_MS);
        const place = await findPresentPlace(account, placeOf(profile, entry), signal);
        if (!place?.uidValidity) {
          // If the letter is gone the reminder ends too, but only when it is due.
          if (!isDue(entry)) pause(entry);
          continue;
        }
        const { folder, uid, uidValidity } = place;
        await mutate((changed) => {
          const stored = entryOf(changed, id);
          if (sameMessage(stored.locator, locator)) {
            Object.assign(stored.locator, { folder, uid, uidValidity });
          }
        });
      } catch (error) {
        pause(entry);
        if (!isFinal(error)) unreachable.add(account.id);
      }
    }
  }

  const isDue = ({ status, dueAt }: StoredReminder) => status === 'pending' && Date.parse(dueAt) <= now();

  function pause({ id, revision }: StoredReminder): void {
    retries.set(id, { revision, at: now() + RETRY_MS });
  }

  function isPaused({ id, revision }: StoredReminder): boolean {
    const retry = retries.get(id);
    return retry?.revision === revision && !isPauseOver(retry.at, RETRY_MS, now());
  }

  /**
   * Shows notifications that were held back during quiet hours. They are marked as shown first, so that none appears twice.
   */
  async function showDeferred({ notify, isCurrent, canNotify }: ReminderPoll): Promise<void> {
    const awaits = (profile: ProfileDocument) =>
      isCurrent() && canNotify(profile)
        ? remindersOf(profile).filter(
            (entry) =>
              entry.status === 'due' &&
              entry.unreadMarked &&
              !entry.notified &&
              findValidAccount(profile, entry),
          )
        : [];
    if (awaits(await load()).length === 0) return;
    const taken = await mutate((profile) => {
      const entries = awaits(profile);
      for (const entry of entries) entry.notified = true;
      return structuredClone(entries);
    });
    for (const { id, revision } of taken) {
      const entry = remindersOf(await load()).find((known) => known.id === id && known.revision === revision);
      if (entry) await notify({ ...noticeOf(entry), showNative: true, refreshMailbox: false });
    }
  }

  return {
    async poll(options: ReminderPoll): Promise<void> {
      // Accounts whose server didn't answer. Their other letters are skipped, so that other mailboxes needn't wait
      // for more timeouts.
      const unreachable = new Set<string>();
      await followToNewNumbers(options, unreachable);
      const due = remindersOf(await load())
        .filter((entry) => isDue(entry) && !isPaused(entry))
        .sort((one, other) => Date.parse(one.dueAt) - Date.parse(other.dueAt));
      for (let index = 0; index < due.length && options.isCurrent(); index += AT_ONCE) {
        await Promise.allSettled(
          due.slice(index, index + AT_ONCE).map((entry) => processDue(entry, options, unreachable)),
        );
      }
      await showDeferred(options);
    },

    operations: {
      async listMailReminders() {
        return remindersOf(await load()).map(publicReminder);
      },

      async createMailReminder(input) {
        const creation = mailReminderCreation(input, readPlace(input.message));
        return mutate((profile) => {
          const { locator, id, dueAt, subject } = creation;
          const account = profile.accounts.find(({ id }) => id === locator.connectionId);
          if (!account || account.cloudConnection) throw mailReminderError('mail_reminder_stale');
          const mailboxIdentity = reminderMailbox(account);
          const entries = remindersOf(profile);
          const isSameMessage = (entry: StoredReminder) =>
            entry.mailboxIdentity === mailboxIdentity && sameMessage(entry.locator, locator);
          const known = entries.find((entry) => entry.id === id);
          if (known) {
            // The page may repeat a request whose answer was lost.
            const isRepeated = known.dueAt === dueAt && known.subject === subject && isSameMessage(known);
            if (!isRepeated) throw mailReminderError('mail_reminder_conflict');
            return publicReminder(known);
          }
          requireDeadline(dueAt);
          if (entries.some(isSameMessage)) throw mailReminderError('mail_reminder_exists');
          if (entries.length >= MAX_REMINDERS) throw mailReminderError('mail_reminder_limit');
          const entry: StoredReminder = {
            ...creation,
            mailboxIdentity,
            revision: 1,
            status: 'pending',
          };
          profile.localMailReminders = [...entries, entry];
          return publicReminder(entry);
        });
      },

      async updateMailReminder(input) {
        const update = mailReminderUpdate(input);
        return mutate((profile) => {
          const entry = entryToChange(profile, input);
          retries.delete(entry.id);
          if (update.completed) {
            profile.localMailReminders = remindersOf(profile).filter((other) => other !== entry);
            return { ...publicReminder(entry), revision: entry.revision + 1, status: 'completed' as const };
          }
          requireDeadline(update.dueAt);
          Object.assign(entry, { dueAt: update.dueAt, status: 'pending', revision: entry.revision + 1 });
          delete entry.unreadMarked;
          delete entry.notified;
          return publicReminder(entry);
        });
      },

      async deleteMailReminder(input) {
        await mutate((profile) => {
          const entry = entryToChange(profile, input);
          profile.localMailReminders = remindersOf(profile).filter((other) => other !== entry);
          retries.delete(entry.id);
        });
      },

      openMailReminder: ({ id }) => findMessage(id),
    } satisfies Partial<OperationTable>,
  };
}

/** Whether a message missing from this place may be in the middle of a move. Then its reminder moves with it. */
function mayStillMove(profile: ProfileDocument, id: string, place: ReminderPlace): boolean {
  const entry = remindersOf(profile).find((known) => known.id === id);
  const account = entry && findValidAccount(profile, entry);
  if (!entry || !account) return false;
  return !sameJson(placeOf(profile, entry), place) || isMoving(profile, account);
}

const isMissing = (error: unknown) => MISSING.includes(errorCode(error)) || isFolderMissing(error);
