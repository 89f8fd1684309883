import { readFile } from 'node:fs/promises';
import { createTransport } from 'nodemailer';
import type { Attachment } from 'nodemailer/lib/mailer';
import { invitationText } from './invitation.ts';
import { anna, type Person } from './people.ts';

/** The age of a letter: "25m", "3h", or "2d 09:41" for a time of day two days ago. */
type Ago = `${number}m` | `${number}h` | `${number}d ${number}:${number}`;

/** A file in `files/`, sent under another name. With `inline` the text shows it through `cid:` and that name. */
type LetterFile = { file: string; name: string; inline?: boolean };

export type Letter = {
  from: Person;
  /** Only Anna by default. */
  to?: Person[];
  cc?: Person[];
  ago: Ago;
  /** Paragraphs, separated by empty lines. */
  text: string;
  /** Made from `text` by default. */
  html?: string;
  files?: LetterFile[];
  invitation?: { title: string; place: string; inDays: number; hour: number };
  unread?: boolean;
  starred?: boolean;
  /** The letter's folder; Inbox or Sent by default. */
  folder?: string;
};

export type Conversation = { subject: string; letters: Letter[] };

function sentAt(ago: Ago, now: Date): Date {
  const [span = '', time] = ago.split(' ');
  const minutes = { m: 1, h: 60, d: 1440 }[span.slice(-1)] ?? 1;
  const date = new Date(now.getTime() - Number.parseFloat(span) * minutes * 60_000);
  const [hours, minute] = (time ?? '').split(':').map(Number);
  if (time) date.setHours(hours ?? 0, minute ?? 0, 0, 0);
  return date;
}

const writer = createTransport({ streamTransport: true, buffer: true, newline: 'windows' });

/** Returns the sources of a conversation's letters. Each answers and quotes the one before it. */
export async function conversationSources(
  { subject, letters }: Conversation,
  now: Date,
): Promise<{ letter: Letter; date: Date; source: Buffer }[]> {
  const ids = letters.map((letter) => `<${sentAt(letter.ago, now).getTime()}.${letter.from.address}>`);
  return Promise.all(
    letters.map(async (letter, index) => {
      const date = sentAt(letter.ago, now);
      const previous = letters[index - 1];
      const quoted = previous && { ...previous, date: sentAt(previous.ago, now) };
      const { message } = await writer.sendMail({
        from: letter.from,
        to: letter.to ?? [anna],
        ...(letter.cc && { cc: letter.cc }),
        subject: previous && subject ? `Re: ${subject}` : subject,
        date,
        messageId: ids[index],
        ...(previous && { inReplyTo: ids[index - 1], references: ids.slice(0, index) }),
        text: letter.text + (quoted ? plainQuote(quoted) : ''),
        html: letter.html ?? paragraphs(letter.text) + (quoted ? htmlQuote(quoted) : ''),
        attachments: await Promise.all((letter.files ?? []).map(readAttachment)),
        ...(letter.invitation && {
          icalEvent: { method: 'REQUEST', content: invitationText(letter.invitation, letter, now) },
        }),
      });
      return { letter, date, source: message as Buffer };
    }),
  );
}

async function readAttachment({ file, name, inline }: LetterFile): Promise<Attachment> {
  const content = await readFile(new URL(`files/${file}`, import.meta.url));
  return { filename: name, content, ...(inline && { cid: name, contentDisposition: 'inline' }) };
}

type Quoted = Letter & { date: Date };

const quoteHead = ({ date, from }: Quoted) =>
  `${date.toLocaleString('ru', { dateStyle: 'medium', timeStyle: 'short' })}, ${from.name} <${from.address}>:`;
const plainQuote = (quoted: Quoted) => `\n\n${quoteHead(quoted)}\n${quoted.text.replace(/^/gm, '> ')}`;
const htmlQuote = (quoted: Quoted) =>
  `<p>${escapeHtml(quoteHead(quoted))}</p><blockquote type="cite">${paragraphs(quoted.text)}</blockquote>`;

const paragraphs = (text: string) =>
  text
    .split('\n\n')
    .map((part) => `<p>${escapeHtml(part).replaceAll('\n', '<br>')}</p>`)
    .join('\n');

const escapeHtml = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
