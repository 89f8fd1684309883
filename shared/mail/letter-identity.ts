import type { MessageSummary } from './message.ts';
import { messageIds } from './thread-links.ts';

/** Longer ids are cut when a letter is stored with a queued change. */
export const MAX_MESSAGE_ID = 384;

type Identity = Pick<MessageSummary, 'date' | 'messageId'>;

/** The Message-ID by which letters are compared; empty if there is none. Some sources give it without its brackets. */
function comparedId({ messageId }: Identity): string {
  const noted = messageId.slice(0, MAX_MESSAGE_ID);
  return (messageIds(noted)[0] ?? noted).replace(/[<>\s]+/g, '');
}

/** The second in which a letter was written. It distinguishes letters without a Message-ID. */
const writtenSecond = ({ date }: Identity) => Math.floor(Date.parse(date) / 1_000);

/**
 * Whether another letter has taken a place, as on a server that was restored from a backup. The size isn't compared,
 * because some servers only estimate it until the letter is read.
 */
export function isOtherLetter(known: Identity, found: Identity): boolean {
  const [one, other] = [comparedId(known), comparedId(found)];
  return one && other ? one !== other : writtenSecond(known) !== writtenSecond(found);
}
