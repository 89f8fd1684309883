import type { MessageSummary } from '../../shared/mail/message.ts';
import type { BroughtMessage } from '../changes/brought-to-inbox.ts';

const MAX_REMEMBERED = 5_000;

/**
 * Tells letters that come back to an inbox from new ones: both get a new UID there. What comes back was seen there since the
 * start, or was brought by this program; older ones are known to the local archive (`returnedLetters`). No clock tells it:
 * servers also collect letters that are days old.
 */
export function createReturnedMail() {
  const seen = new Set<string>();
  const brought = new Map<string, BroughtMessage & { letter?: string }>();

  function wasBrought({ uid, uidValidity, messageId = '' }: MessageSummary, letter: string): boolean {
    for (const move of brought.values()) {
      const isPlaced = move.uid !== undefined && move.uidValidity === uidValidity;
      const isAtPlace = isPlaced && move.uid === uid;
      // Some senders give all their letters the same id, and a mailing list keeps that of the letter.
      const isSame =
        !isPlaced && messageId !== '' && move.messageId === messageId.slice(0, move.messageId?.length);
      if (!isAtPlace && !(isSame && (move.letter ?? letter) === letter)) continue;
      move.letter = letter;
      return true;
    }
    return false;
  }

  return {
    noteBrought(messages: readonly BroughtMessage[]): void {
      for (const message of messages) brought.set(message.id, { ...brought.get(message.id), ...message });
      forgetOldest(brought);
    },

    /** The new ones among the messages of one look. */
    newOnes(messages: readonly MessageSummary[]): MessageSummary[] {
      const news = messages.filter((message) => {
        const letter = letterKey(message);
        return !((message.messageId && seen.has(letter)) || wasBrought(message, letter));
      });
      // Two copies that lie there at the same time are two letters.
      for (const message of messages) seen.add(letterKey(message));
      forgetOldest(seen);
      return news;
    },
  };
}

/** A server keeps the time of arrival and the size when it moves a letter. The copy from a mailing list has its own. */
const letterKey = ({ arrivalAt, date, size, messageId }: MessageSummary) =>
  `${arrivalAt ?? date} ${size} ${messageId}`;

function forgetOldest(entries: Set<string> | Map<string, unknown>): void {
  for (const key of entries.keys()) {
    if (entries.size <= MAX_REMEMBERED) return;
    entries.delete(key);
  }
}
