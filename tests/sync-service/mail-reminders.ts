import { isDeepStrictEqual } from 'node:util';
import type { MailReminder, MailReminderLocator } from '../../shared/reminders/mail-reminder.ts';
import {
  isObject,
  isRevision,
  isText,
  isTrue,
  isUuid,
  MalformedRequest,
  oneOf,
  Refusal,
  readForm,
} from '../stand-ins/forms.ts';
import type { Call, Chapter } from './chapter.ts';
import { knownConnection, mailConnections, mailLogins } from './connections.ts';
import type { MailSettings } from './mail-settings.ts';
import { perUser, type User } from './users.ts';

const MAX_REMINDERS = 200;
const PATH = '/v1/mail-reminders';

type Stored = MailReminder & { asked: unknown };
const mailReminders = perUser(() => new Map<string, Stored>());

const isDueTime = (value: unknown): value is string =>
  isText(value) && !Number.isNaN(Date.parse(value)) && new Date(value).toISOString() === value;
const isSubject = (value: unknown): value is string => isText(value) && [...value].length <= 180;

/** Reminders about letters: when one is due, the service marks the letter unread, and all devices show it. */
export function createMailReminders(now: () => number, settings: MailSettings) {
  async function sendDue(user: User): Promise<void> {
    const due = [...mailReminders(user).values()].filter(
      ({ status, dueAt }) => status === 'pending' && Date.parse(dueAt) <= now(),
    );
    for (const reminder of due) {
      reminder.status = 'due';
      await markUnread(user, reminder.locator);
      Object.assign(reminder, { unreadMarked: true, unreadMarkedAt: new Date(now()).toISOString() });
    }
  }

  async function markUnread(user: User, locator: MailReminderLocator): Promise<void> {
    const { connectionId, folder } = locator;
    const email = mailConnections(user).get(connectionId)?.email ?? '';
    if (locator.kind === 'gmail') {
      settings.changeGmail(email, 'gmailModify', { ids: [locator.emailId], addLabelIds: ['UNREAD'] });
      return;
    }
    const { uid, uidValidity } = locator;
    const login = mailLogins(user).get(connectionId);
    const message = { folder, uid, uidValidity, exactFolder: true, read: false };
    // The reminder is due even if the letter no longer exists.
    if (login) await settings.mail.updateFlags(login, message).catch(() => {});
  }

  /** Returns the reminder if the client knows its present revision. */
  function current(user: User, id: string | undefined, revision: number): Stored {
    const reminder = mailReminders(user).get(id ?? '');
    if (!reminder) throw new Refusal(404, 'mail_reminder_not_found');
    if (reminder.revision !== revision) throw new Refusal(409, 'mail_reminder_conflict');
    return reminder;
  }
  function requireLater(dueAt: string) {
    if (Date.parse(dueAt) <= now()) throw new MalformedRequest('dueAt has passed');
  }

  function create({ user, body }: Call) {
    const form = readForm(body, { id: isUuid, dueAt: isDueTime, locator: isObject }, { subject: isSubject });
    const reminders = mailReminders(user);
    const known = reminders.get(form.id);
    if (known && !isDeepStrictEqual(known.asked, form)) throw new Refusal(409, 'mail_reminder_conflict');
    if (known) return { reminder: publicReminder(known) };
    const locator = readLocator(form.locator);
    const { methodEpoch } = locator;
    if (methodEpoch === 0) throw new MalformedRequest('epoch 0 is left out');
    knownConnection(user, locator.connectionId, methodEpoch);
    requireLater(form.dueAt);
    const open = [...reminders.values()].filter(({ status }) => status !== 'completed');
    if (open.some((other) => isDeepStrictEqual(other.locator, locator))) {
      throw new Refusal(409, 'mail_reminder_exists');
    }
    if (reminders.size >= MAX_REMINDERS) throw new Refusal(409, 'mail_reminder_limit');
    const { id, dueAt, subject } = form;
    const reminder: Stored = { id, revision: 1, dueAt, status: 'pending', locator, asked: form };
    if (subject !== undefined) reminder.subject = subject;
    reminders.set(id, reminder);
    return { reminder: publicReminder(reminder) };
  }

  function change({ user, params, body }: Call) {
    const form = readForm(body, { revision: isRevision }, { completed: isTrue, dueAt: isDueTime });
    if ((form.completed === undefined) === (form.dueAt === undefined)) {
      throw new MalformedRequest('either completed or dueAt');
    }
    const { unreadMarked, unreadMarkedAt, ...kept } = current(user, params.id, form.revision);
    if (form.dueAt !== undefined) requireLater(form.dueAt);
    const reminder: Stored = {
      ...kept,
      revision: kept.revision + 1,
      ...(form.dueAt === undefined ? { status: 'completed' } : { status: 'pending', dueAt: form.dueAt }),
    };
    mailReminders(user).set(reminder.id, reminder);
    return { reminder: publicReminder(reminder) };
  }

  async function open({ user, params, body }: Call) {
    readForm(body, {});
    const reminder = mailReminders(user).get(params.id ?? '');
    if (!reminder) throw new Refusal(404, 'mail_reminder_not_found');
    const { locator } = reminder;
    const login = mailLogins(user).get(locator.connectionId);
    if (locator.kind === 'imap' && login) {
      await settings.mail.resolveMailReminder(login, locator).catch(() => {
        throw new Refusal(409, 'mail_reminder_stale');
      });
    }
    return { locator };
  }

  const routes: Record<string, (call: Call) => unknown> = {
    [`GET ${PATH}`]: ({ user }) => ({ reminders: [...mailReminders(user).values()].map(publicReminder) }),
    [`POST ${PATH}`]: create,
    [`PATCH ${PATH}/{id}`]: change,
    [`DELETE ${PATH}/{id}`]({ user, params, body }) {
      const { id } = current(user, params.id, readForm(body, { revision: isRevision }).revision);
      mailReminders(user).delete(id);
    },
    [`POST ${PATH}/{id}/open`]: open,
  };
  const ofOwner = Object.entries(routes).map(([route, answer]) => [
    route,
    async (call: Call) => {
      const owner = call.headers.get('x-velmora-reminders-owner');
      if (owner !== call.user.id) throw new Refusal(409, 'mail_reminder_owner_changed');
      await sendDue(call.user);
      return answer(call);
    },
  ]);
  const chapter: Chapter = {
    malformedCode: 'mail_reminder_invalid',
    signedIn: Object.fromEntries(ofOwner),
  };
  return { chapter, sendDueReminders: sendDue };
}

function readLocator(value: unknown): MailReminderLocator {
  const place = { connectionId: isUuid, folder: isText };
  const epoch = { methodEpoch: isRevision };
  return isObject(value) && value.kind === 'gmail'
    ? readForm(value, { ...place, kind: oneOf('gmail'), emailId: isText }, epoch)
    : readForm(value, { ...place, kind: oneOf('imap'), uid: isRevision, uidValidity: isText }, epoch);
}

const publicReminder = ({ asked: _, ...reminder }: Stored): MailReminder => reminder;
