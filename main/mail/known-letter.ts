import { comparedId, MAX_MESSAGE_ID, writtenSecond } from '../../shared/mail/letter-identity.ts';
import type { KnownLetter, LetterRef } from '../../shared/mail/message.ts';
import { isRecord } from '../../shared/records.ts';
import { staleMailbox } from './imap/imap-values.ts';

export type KnownLetters = ReadonlyMap<number, KnownLetter>;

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
  const [one, other] = [comparedId(known), comparedId(found)];
  return one && other ? one !== other : writtenSecond(known) !== writtenSecond(found);
}
