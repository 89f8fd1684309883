import { isFolderPath, isUid } from '../mail/message.ts';
import { isRecord, type JsonRecord } from '../records.ts';
import { isIdentifier, isLowerCaseUuid, matches } from '../text.ts';
import type { MailReminder, MailReminderLocator, RemindedMessage } from './mail-reminder.ts';
import { mailReminderError } from './reminder-errors.ts';

const MAX_SUBJECT = 180;
const INSTANT = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;
const GMAIL_ID = /^[A-Za-z0-9_-]{1,256}$/;
const STATUSES: readonly unknown[] = ['pending', 'due', 'completed'];

export const validMailReminderId = isLowerCaseUuid;
export const validMailReminderOwner = isIdentifier;
const invalid = () => mailReminderError('mail_reminder_invalid');

function isDueTime(value: unknown): value is string {
  if (!matches(value, INSTANT)) return false;
  const time = new Date(value);
  return !Number.isNaN(time.getTime()) && time.toISOString() === value;
}

const isEpoch = (value: unknown) =>
  value === undefined || (Number.isSafeInteger(value) && Number(value) >= 1);
const isUidValidity = (value: unknown): value is string => matches(value, /^\d{1,20}$/);

export function readMailReminderLocator(value: unknown): MailReminderLocator {
  const { connectionId, folder, methodEpoch, kind, uid, uidValidity, emailId } = isRecord(value) ? value : {};
  if (!isLowerCaseUuid(connectionId) || !isFolderPath(folder) || !isEpoch(methodEpoch)) throw invalid();
  const place = {
    connectionId,
    folder,
    ...(methodEpoch !== undefined && { methodEpoch: Number(methodEpoch) }),
  };
  if (kind === 'gmail' && matches(emailId, GMAIL_ID)) return { ...place, kind, emailId };
  if (kind === 'imap' && isUid(uid) && isUidValidity(uidValidity)) {
    return { ...place, kind, uid, uidValidity };
  }
  throw invalid();
}

/** Returns the position of a listed message in a connected mailbox. */
export function mailReminderLocator(
  message: unknown,
  connectionId: string,
  provider: string,
  methodEpoch: number | undefined,
): MailReminderLocator {
  if (!isRecord(message) || !isUid(message.uid) || !isUidValidity(message.uidValidity)) throw invalid();
  if (message.methodEpoch !== methodEpoch) throw mailReminderError('mail_method_epoch_changed');
  const { folder, uid, uidValidity, emailId } = message;
  const place = { connectionId, folder, ...(methodEpoch !== undefined && { methodEpoch }) };
  return readMailReminderLocator(
    provider === 'gmail'
      ? { ...place, kind: 'gmail', emailId }
      : { ...place, kind: 'imap', uid, uidValidity },
  );
}

/** Checks that the message found for a reminder is really the reminder's message. */
export function readMailReminderRef(value: unknown, locator: MailReminderLocator): RemindedMessage {
  const ref = isRecord(value) ? value : {};
  const { uid, uidValidity } = ref;
  const isSamePlace =
    ref.accountId === locator.connectionId &&
    ref.folder === locator.folder &&
    ref.methodEpoch === locator.methodEpoch &&
    isUid(uid) &&
    isUidValidity(uidValidity);
  const isSameMessage =
    locator.kind === 'gmail'
      ? ref.emailId === locator.emailId
      : uid === locator.uid && uidValidity === locator.uidValidity;
  if (!isSamePlace || !isSameMessage) throw mailReminderError('mail_reminder_stale');
  return {
    accountId: locator.connectionId,
    folder: locator.folder,
    uid,
    uidValidity,
    ...(locator.methodEpoch !== undefined && { methodEpoch: locator.methodEpoch }),
    ...(locator.kind === 'gmail' && { emailId: locator.emailId }),
  };
}

export function mailReminderRevision(input: unknown): number {
  const revision = isRecord(input) ? input.revision : undefined;
  if (!Number.isSafeInteger(revision) || Number(revision) < 1) throw invalid();
  return Number(revision);
}

export function readMailReminder(value: unknown, expectedId?: string): MailReminder {
  if (!isRecord(value)) throw invalid();
  const { id, dueAt, status, subject, unreadMarked, unreadMarkedAt } = value;
  const isSound =
    isLowerCaseUuid(id) &&
    (expectedId === undefined || id === expectedId) &&
    isDueTime(dueAt) &&
    STATUSES.includes(status) &&
    (unreadMarked === undefined || (unreadMarked === true && status === 'due')) &&
    (unreadMarkedAt === undefined || (unreadMarked === true && isDueTime(unreadMarkedAt))) &&
    (subject === undefined || (typeof subject === 'string' && [...subject].length <= MAX_SUBJECT));
  if (!isSound) throw invalid();
  return {
    id,
    revision: mailReminderRevision(value),
    dueAt,
    status: status as MailReminder['status'],
    locator: readMailReminderLocator(value.locator),
    ...(subject !== undefined && { subject }),
    ...(unreadMarked === true && { unreadMarked }),
    ...(unreadMarkedAt !== undefined && { unreadMarkedAt }),
  };
}

export function readMailReminders(value: unknown): MailReminder[] {
  if (!Array.isArray(value)) throw invalid();
  return value.map((entry) => readMailReminder(entry));
}

type MailReminderUpdate = { revision: number } & (
  | { completed: true; dueAt?: undefined }
  | { dueAt: string; completed?: undefined }
);

export function mailReminderUpdate(input: JsonRecord): MailReminderUpdate {
  const revision = mailReminderRevision(input);
  const { completed, dueAt } = input;
  if (completed === true && dueAt === undefined) return { revision, completed };
  if (completed === undefined && isDueTime(dueAt)) return { revision, dueAt };
  throw invalid();
}

export type MailReminderCreation<Locator> = { id: string; dueAt: string; locator: Locator; subject?: string };

export function mailReminderCreation<Locator>(
  input: JsonRecord,
  locator: Locator,
): MailReminderCreation<Locator> {
  const { id, dueAt, subject } = input;
  if (!isLowerCaseUuid(id) || !isDueTime(dueAt) || (subject !== undefined && typeof subject !== 'string')) {
    throw invalid();
  }
  const short =
    subject === undefined ? undefined : [...subject.toWellFormed()].slice(0, MAX_SUBJECT).join('');
  return { id, dueAt, locator, ...(short !== undefined && { subject: short }) };
}
