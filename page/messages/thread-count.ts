import type { MessageSummary, ThreadListing } from '../../shared/mail/message.ts';
import { messageKey } from '../model/message-keys.ts';

/*
 * The size of a conversation is told by its server, by the local copy of the mailbox and by what was found when it was opened.
 * Here it is decided which of them is shown.
 */

/** What a conversation was found to hold, and what its list said of it at that time. */
export type KnownThread = { result: ThreadListing; hint: string };

export const countHint = ({ threadCount, threadCountPartial }: MessageSummary) =>
  JSON.stringify([threadCount, threadCountPartial]);

/** The size of a conversation: what was found in it, unless the list has learnt more since. */
export function shownThreadCount(
  reference: MessageSummary,
  known: KnownThread | undefined,
): { count: number; partial: boolean | undefined } {
  const { threadCount = 0, threadCountPartial: partial } = reference;
  const listed = { count: threadCount, partial };
  if (!known) return listed;
  const { messages, partial: isPart } = known.result;
  const isExact = reference.threadCount !== undefined && !partial;
  const isWholeAndNew = !isPart && known.hint === countHint(reference);
  const tellsMore = messages.length > threadCount || (!isPart && messages.length === threadCount);
  return isWholeAndNew || (!isExact && tellsMore) ? { count: messages.length, partial: isPart } : listed;
}

/** The server's page can't tell the size of a conversation for sure, or at all. The exact one stays unless it disagrees. */
export function withExactCount(message: MessageSummary, { threadCount, threadCountPartial }: MessageSummary) {
  const isExact = threadCount !== undefined && !threadCountPartial;
  if (!isExact || (message.threadCount ?? threadCount) !== threadCount) return message;
  return { ...message, threadCount, threadCountPartial: false };
}

/** Only the local copy of a mailbox knows for sure how large its conversations are, also when it answers last. */
export function withStoredCounts(
  messages: MessageSummary[],
  stored: readonly MessageSummary[],
): MessageSummary[] {
  const exact = new Map(
    stored.flatMap((message) =>
      message.threadCount !== undefined && !message.threadCountPartial
        ? [[messageKey(message), message.threadCount]]
        : [],
    ),
  );
  let hasChanged = false;
  const counted = messages.map((message) => {
    const threadCount = exact.get(messageKey(message));
    const isKnown = !message.threadCountPartial && (message.threadCount ?? 1) === threadCount;
    if (threadCount === undefined || isKnown) return message;
    hasChanged = true;
    return { ...message, threadCount, threadCountPartial: false };
  });
  return hasChanged ? counted : messages;
}
