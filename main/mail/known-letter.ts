import type { MessageSummary } from '../../shared/mail/message.ts';
import { messageIds } from '../../shared/mail/thread-links.ts';

/**
 * Distinguishes letters with the same UID. The size isn't used, because some servers only estimate it until the
 * letter is read.
 */
export type KnownLetter = Pick<MessageSummary, 'date'> & { messageId?: string };

/** Letters by their UIDs. */
export type KnownLetters = ReadonlyMap<number, KnownLetter>;

/** Longer ids are cut when a letter is recorded. */
const MAX_MESSAGE_ID = 384;

/**
 * Whether the UID now belongs to another letter. A mail server restored from a backup assigns the UIDs of lost
 * letters to new ones.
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
