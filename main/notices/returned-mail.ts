import type { MessageSummary } from '../../shared/mail/message.ts';

const MAX_REMEMBERED = 5_000;

/**
 * Distinguishes letters that return to an inbox from new ones, because both get a new UID. These were seen in the inbox
 * since the start; earlier ones are found in the local archive (`returnedLetters`). The date doesn't help, because servers
 * also collect letters that are days old.
 */
export function createReturnedMail() {
  const seen = new Set<string>();

  return {
    /** The new messages among those of one check. */
    newOnes(messages: readonly MessageSummary[]): MessageSummary[] {
      const news = messages.filter((message) => !(message.messageId && seen.has(letterKey(message))));
      // Recorded only after the filter, because two identical copies in the same inbox are two letters.
      for (const message of messages) seen.add(letterKey(message));
      for (const key of seen) {
        if (seen.size <= MAX_REMEMBERED) break;
        seen.delete(key);
      }
      return news;
    },
  };
}

/** A server keeps the arrival time and size of a moved letter. A mailing list's copy has its own. */
const letterKey = ({ arrivalAt, date, size, messageId }: MessageSummary) =>
  `${arrivalAt ?? date} ${size} ${messageId}`;
