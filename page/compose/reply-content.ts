import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { COMPOSE_TEXT_MAX } from '../../shared/compose/compose-document.ts';
import { type DraftContent, MAX_REFERENCES, MAX_SUBJECT_LENGTH } from '../../shared/compose/draft.ts';
import type { FormattedMessage } from '../../shared/mail/document.ts';
import type { MailAddress } from '../../shared/mail/message.ts';
import { breakLongLines } from '../kit/lists/long-lines.ts';
import type { ComposeAction } from '../workspace/dialog-requests.ts';

/** Leaves room for the answer if the quoted letter is very long. */
const QUOTE_MAX = COMPOSE_TEXT_MAX - 100_000;
const LONG_QUOTE = 20_000;
const LONGEST_LINE_OF_LONG_QUOTE = 500;

/** Returns the initial content of a reply or a forwarded letter. */
export function replyContent(
  { message, mode }: ComposeAction,
  accounts: readonly PublicMailAccount[],
): Partial<DraftContent> {
  if (mode === 'forward') {
    return {
      subject: prefixedSubject(message.subject, 'Fwd: ', /^(?:fwd?|пер):/i),
      text: forwardedText(message),
    };
  }
  return {
    ...replyRecipients(message, mode === 'replyAll', accounts),
    subject: prefixedSubject(message.subject, 'Re: ', /^(?:re|отв):/i),
    ...threadHeaders(message),
    text: quotedText(message),
  };
}

function replyRecipients(
  { accountId, replyTo, from, to, cc }: FormattedMessage,
  toAll: boolean,
  accounts: readonly PublicMailAccount[],
): Pick<DraftContent, 'to' | 'cc'> {
  const seen = new Set(accounts.map(({ email }) => email.toLowerCase()));
  const base = replyTo.length > 0 ? replyTo : [from];
  const others = {
    to: uniqueAddressList(toAll ? [...base, ...to] : base, seen),
    cc: toAll ? uniqueAddressList(cc, seen) : '',
  };
  if (others.to || others.cc) return others;
  // If only the user's own addresses remain: between two of their mailboxes the reply goes to the other one, and
  // after a letter of their own to its recipients.
  const answering = accounts.find(({ id }) => id === accountId)?.email.toLowerCase() ?? '';
  const excluding = () => new Set([answering]);
  return { to: uniqueAddressList(base, excluding()) || uniqueAddressList(to, excluding()), cc: '' };
}

/** Returns the addresses not in `seen` and adds them to it. */
function uniqueAddressList(addresses: readonly MailAddress[], seen: Set<string>): string {
  const added: string[] = [];
  for (const entry of addresses) {
    const address = entry.address.trim();
    const key = address.toLowerCase();
    if (address === '' || seen.has(key)) continue;
    seen.add(key);
    added.push(address);
  }
  return added.join(', ');
}

function prefixedSubject(subject: string, prefix: string, prefixed: RegExp): string {
  return (prefixed.test(subject) ? subject : prefix + subject).slice(0, MAX_SUBJECT_LENGTH);
}

/** Returns the headers by which mail programs join the reply to its conversation. */
function threadHeaders({ messageId, inReplyTo, references }: FormattedMessage) {
  const ancestors = references.length > 0 ? references : [inReplyTo];
  const chain = [...new Set([...ancestors, messageId].filter(isMessageId))].slice(-MAX_REFERENCES);
  return {
    ...(isMessageId(messageId) && { inReplyTo: messageId }),
    ...(chain.length > 0 && { references: chain }),
  };
}

const isMessageId = (id: string) => /^<[^<>\s]{1,998}>$/.test(id);

function quotedText(message: FormattedMessage): string {
  const quote = quotedLines(message)
    .map((line) => `> ${line}`)
    .join('\n');
  const source = [dateOf(message), senderOf(message)].filter(Boolean).join(', ');
  return `\n\n${source && `${source}:\n`}${quote}`.slice(0, QUOTE_MAX);
}

function forwardedText(message: FormattedMessage): string {
  return [
    '',
    '',
    'Пересылаемое письмо',
    `От: ${senderOf(message)}`,
    `Дата: ${dateOf(message)}`,
    `Тема: ${message.subject}`,
    `Кому: ${message.to.map(({ address }) => address).join(', ')}`,
    '',
    ...quotedLines(message),
  ]
    .join('\n')
    .slice(0, QUOTE_MAX);
}

/** A text field lays out a long text at once, which takes seconds unless its lines are short. */
function quotedLines(message: FormattedMessage): string[] {
  const body = bodyOf(message).slice(0, QUOTE_MAX);
  return body.length > LONG_QUOTE ? breakLongLines(body, LONGEST_LINE_OF_LONG_QUOTE) : breakLongLines(body);
}

// A text field turns every line break into a line feed, so the quote uses line feeds too.
const bodyOf = ({ text, preview }: FormattedMessage) => (text ?? preview).replaceAll(/\r\n?/g, '\n');

function dateOf({ date }: FormattedMessage): string {
  const time = new Date(date);
  return Number.isNaN(time.getTime()) ? '' : time.toLocaleString('ru-RU');
}

const senderOf = ({ from: { name, address } }: FormattedMessage) =>
  name && address ? `${name} <${address}>` : name || address;
