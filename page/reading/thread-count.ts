import type { MessageSummary, ThreadListing } from '../../shared/mail/message.ts';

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
