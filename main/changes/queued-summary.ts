import { MAX_MESSAGE_ID } from '../../shared/mail/letter-identity.ts';
import type { MailAddress, MutationSummary } from '../../shared/mail/message.ts';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import type { MailMutationJob, QueuedSummary } from './mail-mutation.ts';

/** Small enough that the whole profile stays well below its maximum size. */
const MAX_SUMMARY_TEXT = 1_000_000;

/** Returns a compact copy of a message's summary; undefined if it has no valid date. */
export function queuedSummary(value: unknown): QueuedSummary | undefined {
  if (!isRecord(value)) return undefined;
  const { date, to } = value;
  if (typeof date !== 'string' || date.length > 48 || Number.isNaN(Date.parse(date))) return undefined;
  const subject = cut(value.subject, 384);
  const preview = cut(value.preview, 180);
  const emailId = cut(value.emailId, 256);
  const messageId = cut(value.messageId, MAX_MESSAGE_ID);
  const from = address(value.from);
  const recipients = (Array.isArray(to) ? to.slice(0, 4) : [])
    .map(address)
    .filter((entry) => entry !== undefined);
  return {
    date,
    ...(subject && { subject }),
    ...(from && { from }),
    ...(recipients.length > 0 && { to: recipients }),
    ...(preview && { preview }),
    ...(value.read === true && { read: true }),
    ...(value.starred === true && { starred: true }),
    ...(value.hasAttachments === true && { hasAttachments: true }),
    ...(emailId && { emailId }),
    ...(messageId && { messageId }),
  };
}

export function fullSummary(summary: QueuedSummary): MutationSummary {
  return {
    subject: '',
    from: { name: '', address: '' },
    to: [],
    preview: '',
    read: false,
    starred: false,
    hasAttachments: false,
    ...summary,
  };
}

/** Drops the oldest summaries above the limit, but keeps the read state and Gmail's own id. */
export function limitSummaries(jobs: readonly MailMutationJob[]): void {
  let room = MAX_SUMMARY_TEXT;
  for (const job of jobs.toReversed()) {
    for (const message of job.messages ?? []) {
      if (!message.summary) continue;
      room -= textLength(message.summary);
      if (room >= 0) continue;
      const { read = false, emailId } = message.summary;
      Object.assign(message, { read, ...(emailId && { emailId }) });
      delete message.summary;
    }
  }
}

function textLength({ subject = '', preview = '', from, to = [], messageId = '' }: QueuedSummary): number {
  const people = [from, ...to].map((person) => (person ? person.name.length + person.address.length : 0));
  return people.reduce((total, length) => total + length, subject.length + preview.length + messageId.length);
}

function address(value: unknown): MailAddress | undefined {
  const { name, address }: JsonRecord = isRecord(value) ? value : {};
  const entry = { name: cut(name, 100), address: cut(address, 320) };
  return entry.name || entry.address ? entry : undefined;
}

function cut(value: unknown, length: number): string {
  return typeof value === 'string' ? value.slice(0, length) : '';
}
