import type { MessageSummary, ThreadListing } from '../../../shared/mail/message.ts';
import { messageKey } from '../../model/message-keys.ts';

/*
 * The size of a conversation comes from its server, from the local copy, or from opening it. This file decides which
 * one is shown.
 */

/** The messages found in an opened conversation, and the count in the list at that time. */
export type KnownThread = { result: ThreadListing; hint: string };

export const countHint = ({ threadCount, threadCountPartial }: MessageSummary) =>
  JSON.stringify([threadCount, threadCountPartial]);

/** The number of messages found in the conversation, unless the list has a newer count. */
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

/** Keeps an exact count unless the server's page, which may have none or only an estimate, contradicts it. */
export function withExactCount(message: MessageSummary, { threadCount, threadCountPartial }: MessageSummary) {
  const isExact = threadCount !== undefined && !threadCountPartial;
  if (!isExact || (message.threadCount ?? threadCount) !== threadCount) return message;
  return { ...message, threadCount, threadCountPartial: false };
}

/** Only the local copy of a mailbox has exact counts, so they win even if they arrive last. */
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
