import type { KnownLetter } from './message.ts';
import { messageIds } from './thread-links.ts';

/** Longer ids are cut when a letter is recorded. */
export const MAX_MESSAGE_ID = 384;

/** The Message-ID by which letters are compared; empty if there is none. Some sources give it without its brackets. */
function comparedId({ messageId = '' }: KnownLetter): string {
  const noted = messageId.slice(0, MAX_MESSAGE_ID);
  return (messageIds(noted)[0] ?? noted).replace(/[<>\s]+/g, '');
}

/** The second in which a letter was written. It distinguishes letters without a Message-ID. */
const writtenSecond = ({ date }: KnownLetter) => Math.floor(Date.parse(date) / 1_000);

/** The size isn't compared, because some servers only estimate it until the letter is read. */
export function isOtherLetter(known: KnownLetter, found: KnownLetter): boolean {
  const [one, other] = [comparedId(known), comparedId(found)];
  return one && other ? one !== other : writtenSecond(known) !== writtenSecond(found);
}
