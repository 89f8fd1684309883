import type { MessageSummary } from '../../shared/mail/message.ts';
import type { BroughtMessage } from '../changes/brought-to-inbox.ts';

const MAX_REMEMBERED = 5_000;

/**
 * Distinguishes letters that return to an inbox from new ones, because both get a new UID. A returned letter was seen
 * in the inbox since the start or was moved there by this program; earlier ones are found in the local archive
 * (`returnedLetters`). The date doesn't help, because servers also collect letters that are days old.
 */
export function createReturnedMail() {
  const seen = new Set<string>();
  const brought = new Map<string, BroughtMessage & { letter?: string }>();

  function wasBrought({ uid, uidValidity, messageId = '' }: MessageSummary, letter: string): boolean {
    for (const move of brought.values()) {
      const isPlaced = move.uid !== undefined && move.uidValidity === uidValidity;
      const isAtPlace = isPlaced && move.uid === uid;
      // The id alone isn't enough: some senders use the same one for all letters, and mailing lists keep the original one.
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

    /** The new messages among those of one check. */
    newOnes(messages: readonly MessageSummary[]): MessageSummary[] {
      const news = messages.filter((message) => {
        const letter = letterKey(message);
        return !((message.messageId && seen.has(letter)) || wasBrought(message, letter));
      });
      // Recorded only after the filter, because two identical copies in the same inbox are two letters.
      for (const message of messages) seen.add(letterKey(message));
      forgetOldest(seen);
      return news;
    },
  };
}

/** A server keeps the arrival time and size of a moved letter. A mailing list's copy has its own. */
const letterKey = ({ arrivalAt, date, size, messageId }: MessageSummary) =>
  `${arrivalAt ?? date} ${size} ${messageId}`;

function forgetOldest(entries: Set<string> | Map<string, unknown>): void {
  for (const key of entries.keys()) {
    if (entries.size <= MAX_REMEMBERED) return;
    entries.delete(key);
  }
}
