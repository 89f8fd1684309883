import type { KnownLetter, LetterRef } from '../../shared/mail/message.ts';
import { messageIds } from '../../shared/mail/thread-links.ts';
import { isRecord } from '../../shared/records.ts';
import { staleMailbox } from './imap/imap-values.ts';

export type KnownLetters = ReadonlyMap<number, KnownLetter>;

/** Longer ids are cut when a letter is recorded. */
const MAX_MESSAGE_ID = 384;

/** Reads the identity that the page gives; undefined if it has no valid date. */
export function readKnownLetter(value: unknown): KnownLetter | undefined {
  const { date, messageId } = isRecord(value) ? value : {};
  if (typeof date !== 'string' || date.length > 48 || Number.isNaN(Date.parse(date))) return undefined;
  return { date, ...(typeof messageId === 'string' && { messageId: messageId.slice(0, MAX_MESSAGE_ID) }) };
}

export function knownLetters(refs: readonly Pick<LetterRef, 'uid' | 'letter'>[]): KnownLetters {
  return new Map(refs.flatMap(({ uid, letter }) => (letter ? [[uid, letter]] : [])));
}

/**
 * Fails if the UID now belongs to another letter. A mail server restored from a backup assigns the UIDs of lost letters
 * to new ones.
 */
export function requireKnownLetter(known: KnownLetter | undefined, found: KnownLetter): void {
  if (known && isOtherLetter(known, found)) staleMailbox();
}

/** The size isn't compared, because some servers only estimate it until the letter is read. */
export function isOtherLetter(known: KnownLetter, found: KnownLetter): boolean {
  const [one, other] = [idOf(known), idOf(found)];
  return one && other ? one !== other : secondOf(known) !== secondOf(found);
}

function idOf({ messageId = '' }: KnownLetter): string {
  const noted = messageId.slice(0, MAX_MESSAGE_ID);
  return messageIds(noted)[0] ?? noted.trim();
}

const secondOf = ({ date }: KnownLetter) => Math.floor(Date.parse(date) / 1_000);
