import { isOtherLetter } from '../../shared/mail/letter-identity.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { onUse } from '../kit/state/on-use.ts';
import { messageKey } from './message-keys.ts';

const collator = onUse(() => new Intl.Collator('ru'));
/** Strings of these characters, such as ids, sort the same in every locale, so the slow comparison isn't needed. */
const LIKE_ID = /^[\da-z-]+$/;

export function sortMessageSummaries<Message extends MessageSummary>(messages: Message[]): Message[] {
  const dated = messages.map((message) => {
    const time = Date.parse(message.date);
    return { message, time: Number.isNaN(time) ? Number.NEGATIVE_INFINITY : time };
  });
  dated.sort(
    (a, b) =>
      b.time - a.time ||
      compareTexts(a.message.accountId, b.message.accountId) ||
      compareTexts(a.message.folder, b.message.folder) ||
      b.message.uid - a.message.uid,
  );
  for (const [index, { message }] of dated.entries()) messages[index] = message;
  return messages;
}

function compareTexts(a: string, b: string): number {
  if (a === b) return 0;
  if (LIKE_ID.test(a) && LIKE_ID.test(b)) return a < b ? -1 : 1;
  return collator().compare(a, b);
}

/** Merges two lists. Of two messages at the same place, the newer one wins. */
export function mergeMessageSummaries<Message extends MessageSummary>(
  older: readonly Message[],
  newer: readonly Message[],
): Message[] {
  const byPlace = new Map<string, Message>();
  for (const message of older) byPlace.set(messageKey(message), message);
  for (const message of newer) byPlace.set(messageKey(message), message);
  return sortMessageSummaries([...byPlace.values()]);
}

/** An empty `text` means that the letter was read and has no text, so no preview can come. */
type Listed = MessageSummary & { text?: string };

const hasKnownText = ({ preview, text }: Listed) => Boolean(preview) || text === '';

/** Fills empty previews from `sources`. Returns the same list when nothing changed. */
export function fillMissingPreviews<Message extends Listed>(
  messages: Message[],
  sources: readonly Listed[],
): Message[] {
  if (messages.every(hasKnownText)) return messages;
  const known = new Map<string, Listed>();
  for (const source of sources) if (hasKnownText(source)) known.set(messageKey(source), source);
  let filled = false;
  const result = messages.map((message) => {
    const source = hasKnownText(message) ? undefined : known.get(messageKey(message));
    // A mail server restored from a backup gives the numbers of lost letters to new ones.
    if (!source || isOtherLetter(source, message)) return message;
    filled = true;
    return source.preview ? { ...message, preview: source.preview } : { ...message, text: '' };
  });
  return filled ? result : messages;
}

/** Keeps one row for an e-mail that is listed from several folders, preferably its inbox copy. */
export function collapseEmailCopies<Message extends MessageSummary>(messages: readonly Message[]): Message[] {
  const kept: Message[] = [];
  const copies = new Map<string, Message>();
  for (const message of messages) {
    if (!message.emailId) {
      kept.push(message);
      continue;
    }
    const key = JSON.stringify([message.accountId, message.emailId]);
    if (!copies.has(key) || message.folder.toUpperCase() === 'INBOX') copies.set(key, message);
  }
  return sortMessageSummaries([...kept, ...copies.values()]);
}
