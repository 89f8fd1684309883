import type { MessageSummary } from '../../shared/mail/message.ts';
import type { BroughtMessage } from '../changes/brought-to-inbox.ts';

const HOUR = 3_600_000;
/** Nobody's clock is wrong by more, or the program would not get past the certificates of its servers. */
const WORST_CLOCK = 24 * HOUR;
/** Letters that a server collects from elsewhere come in with the time at which they arrived there. */
const MAY_BE_LATE = 2 * HOUR;
/** Between two looks, beside what really passed. */
const CLOCK_STEP = 60_000;
const MAX_REMEMBERED = 5_000;

type Clocks = {
  /** By the wall, as people and other computers set it. */
  now(): number;
  /** Never set, but it may stand still while the computer sleeps. */
  steady(): number;
};

/**
 * Tells letters that come back to an inbox from new ones: both get a new UID there. What comes back was seen there before,
 * was brought by this program, or had arrived at its server long before it came to the inbox.
 */
export function createReturnedMail({ now, steady }: Clocks) {
  const seen = new Set<string>();
  const brought = new Map<string, BroughtMessage & { letter?: string }>();
  /** How far the clock here may be ahead of the server's. The youngest letter shows it. */
  let ahead = WORST_CLOCK;
  let clockStart = now() - steady();
  /** When the inbox had nothing more to tell. */
  let completeAt: number | undefined;
  /** The same by the server's clock, as far as it was known before the clock here was set or the computer slept. */
  let completeBefore = Number.NEGATIVE_INFINITY;
  /** Some servers take for the arrival what the sender's clock says, which tells nothing of an old letter. */
  let notesArrivals = false;

  const completeOnServer = () => Math.max(completeBefore, (completeAt ?? completeBefore) - ahead);

  function checkClock(): void {
    const start = now() - steady();
    if (Math.abs(start - clockStart) > CLOCK_STEP) {
      completeBefore = completeOnServer();
      ahead = WORST_CLOCK;
      completeAt = undefined;
    }
    clockStart = start;
  }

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

    /** The new ones among the messages of a look that began at `askedAt`. `isComplete`: none is left for another look. */
    newOnes(messages: readonly MessageSummary[], askedAt: number, isComplete: boolean): MessageSummary[] {
      checkClock();
      for (const { arrivalAt, date } of messages) {
        if (arrivalAt !== undefined && arrivalAt !== Date.parse(date)) notesArrivals = true;
        const age = now() - (arrivalAt ?? Number.NaN);
        // A time to come says nothing but that it is wrong.
        if (age > -CLOCK_STEP) ahead = Math.min(ahead, Math.max(0, age));
      }
      const limit = completeOnServer() - MAY_BE_LATE;
      const news = messages.filter((message) => {
        const { messageId, arrivalAt = Number.NaN } = message;
        const letter = letterKey(message);
        const isOld = notesArrivals && arrivalAt < limit;
        return !((messageId && seen.has(letter)) || wasBrought(message, letter) || isOld);
      });
      // Two copies that lie there at the same time are two letters.
      for (const message of messages) seen.add(letterKey(message));
      forgetOldest(seen);
      // The clock may have been set back since.
      if (isComplete) completeAt = Math.min(askedAt, now());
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
