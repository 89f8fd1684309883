import type { StoredMessage } from '../mail-servers/maildir.ts';
import { homeMail } from '../sample-mail/home-mail.ts';
import { LARGE_FOLDER, sampleFolders } from '../sample-mail/mailboxes.ts';
import { notices } from '../sample-mail/notices.ts';
import { anna, annaAtHome } from '../sample-mail/people.ts';
import type { GmailMailbox, NewMessage } from './gmail-mailbox.ts';

/** Every other folder is one of the person's own labels. */
const LABELS: Record<string, string[]> = {
  INBOX: ['INBOX'],
  Отправленные: ['SENT'],
  Черновики: ['DRAFT'],
  Корзина: ['TRASH'],
  Спам: ['SPAM'],
  Архив: [],
};

/** Adds some weeks of mail up to now, and any number of notices under a label of their own. */
export async function fillWithSampleMail(mailbox: GmailMailbox, { messages = 1000, now = new Date() } = {}) {
  const folders = await sampleFolders(anna, now);
  fillFromFolders(mailbox, folders.set(LARGE_FOLDER, notices(messages, now)));
}

/** Adds the same person's private mail, so that two mailboxes side by side differ. */
export async function fillWithHomeMail(mailbox: GmailMailbox, now = new Date()) {
  fillFromFolders(mailbox, await sampleFolders(annaAtHome, now, homeMail));
}

function fillFromFolders(mailbox: GmailMailbox, folders: ReadonlyMap<string, StoredMessage[]>) {
  const letters = [...folders].flatMap(([folder, stored]) => {
    const labelIds = LABELS[folder] ?? [mailbox.labels.add(folder).id];
    return stored.map((letter) => labelled(letter, labelIds));
  });
  mailbox.fill(letters.sort((one, other) => arrival(one) - arrival(other)));
}

const arrival = ({ receivedAt }: NewMessage) => receivedAt?.getTime() ?? 0;

function labelled({ source, receivedAt, read, starred }: StoredMessage, labelIds: string[]): NewMessage {
  const flags = [...(read ? [] : ['UNREAD']), ...(starred ? ['STARRED'] : [])];
  return { source, ...(receivedAt && { receivedAt }), labelIds: [...labelIds, ...flags] };
}

type PlainLetter = { subject?: string; text?: string; from?: string; to?: string; more?: string[] };

/** Returns the source of a small letter. `more` are additional header lines. */
export function plainLetter({
  subject = 'Привет',
  text = 'Как дела?',
  from = 'Борис <boris@example.org>',
  to = 'anna@gmail.com',
  more = [],
}: PlainLetter = {}): string {
  const header = [`From: ${from}`, `To: ${to}`, `Subject: ${subject}`, ...more];
  return [...header, 'Content-Type: text/plain; charset=utf-8', '', text, ''].join('\r\n');
}
