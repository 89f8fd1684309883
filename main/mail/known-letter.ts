import type { MessageSummary } from '../../shared/mail/message.ts';
import { messageIds } from '../../shared/mail/thread-links.ts';

/**
 * Tells a letter from another one with the same number. The size is no help: some servers only estimate it until somebody reads
 * the letter.
 */
export type KnownLetter = Pick<MessageSummary, 'date'> & { messageId?: string };

/** Letters by their UIDs. */
export type KnownLetters = ReadonlyMap<number, KnownLetter>;

/** Longer ones are cut where a letter is noted. */
const MAX_MESSAGE_ID = 384;

/**
 * Whether a number belongs to another letter than the one that is known by it. A mail server that was restored from a backup
 * gives the numbers of the letters it has lost to new ones.
 */
export function isOtherLetter(known: KnownLetter, found: KnownLetter): boolean {
  const [one, other] = [idOf(known), idOf(found)];
  return one && other ? one !== other : secondOf(known) !== secondOf(found);
}

function idOf({ messageId = '' }: KnownLetter): string {
  const noted = messageId.slice(0, MAX_MESSAGE_ID);
  return messageIds(noted)[0] ?? noted.trim();
}

const secondOf = ({ date }: KnownLetter) => Math.floor(Date.parse(date) / 1_000);
