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

  function checkClock(): void {
    const start = now() - steady();
    if (Math.abs(start - clockStart) > CLOCK_STEP) {
      ahead = WORST_CLOCK;
      completeAt = undefined;
    }
    clockStart = start;
  }

  function wasBrought({ uid, uidValidity, messageId = '' }: MessageSummary, letter: string): boolean {
    for (const move of brought.values()) {
      const isAtPlace = move.uid === uid && move.uidValidity === uidValidity;
      // Some senders give all their letters the same id.
      const isSame = messageId !== '' && move.messageId === messageId.slice(0, move.messageId?.length);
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
      for (const { arrivalAt } of messages) {
        const age = now() - (arrivalAt ?? Number.NaN);
        // A time to come says nothing but that it is wrong.
        if (age > -CLOCK_STEP) ahead = Math.min(ahead, Math.max(0, age));
      }
      const limit = completeAt === undefined ? undefined : completeAt - ahead - MAY_BE_LATE;
      const news = messages.filter((message) => {
        const { messageId, arrivalAt, date } = message;
        // A server keeps the time of arrival when it moves a letter.
        const letter = `${arrivalAt ?? date} ${messageId ?? ''}`;
        const isOld = arrivalAt !== undefined && limit !== undefined && arrivalAt < limit;
        const isReturned = (messageId && seen.has(letter)) || wasBrought(message, letter) || isOld;
        seen.add(letter);
        return !isReturned;
      });
      forgetOldest(seen);
      if (isComplete) completeAt = askedAt;
      return news;
    },
  };
}

function forgetOldest(entries: Set<string> | Map<string, unknown>): void {
  for (const key of entries.keys()) {
    if (entries.size <= MAX_REMEMBERED) return;
    entries.delete(key);
  }
}
