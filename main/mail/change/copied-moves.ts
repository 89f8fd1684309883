import { UserError } from '../../../shared/user-error.ts';
import type { CopiedUids, FetchedMessage, ImapClient } from '../imap/imap-client.ts';
import { copiedBefore, identicalTogether } from './earlier-copies.ts';

/** How many letters are copied before their originals are removed. Slow servers need seconds for each. */
const FIRST_PORTION = 10;
/** After a quick portion the next one is this many times as large. Its answer must come within a minute, too. */
const GROWTH = 10;
const QUICK_MS = 3_000;

type EarlierAttempts = {
  /** Whether there may have been any. */
  mayBeDone: boolean;
  /** How many letters have left the folder since the move began. */
  gone: number;
};

/**
 * Moves letters of the open folder on a server without MOVE. It goes in portions, so that only letters of the last one can
 * be in both folders when an answer is lost. Fails with the code MOVE_UNFINISHED if some letters were moved, but not all.
 */
export async function moveByCopying(
  client: ImapClient,
  letters: readonly FetchedMessage[],
  destination: string,
  { mayBeDone, gone }: EarlierAttempts,
): Promise<CopiedUids> {
  let left = await identicalTogether(client, letters);
  let uidValidity = '';
  const places = new Map<number, number>();
  let hasMoved = false;
  const note = (moved: CopiedUids) => {
    hasMoved = true;
    uidValidity = moved.uidValidity;
    for (const [from, to] of moved.uids) places.set(from, to);
  };
  try {
    if (mayBeDone) {
      // No portion is larger, because each has grown from those that are gone.
      const largest = Math.max(FIRST_PORTION, GROWTH * gone);
      const copied = await copiedBefore(client, firstOf(left, largest).flat(), destination);
      if (copied.uids.size > 0) {
        await client.remove([...copied.uids.keys()]);
        note(copied);
        const isHere = ({ uid }: FetchedMessage) => !copied.uids.has(uid);
        left = left.map((same) => same.filter(isHere)).filter(({ length }) => length > 0);
      }
    }
    for (let size = FIRST_PORTION; left.length > 0; ) {
      const began = performance.now();
      const portion = firstOf(left, size);
      const uids = portion.flat().map(({ uid }) => uid);
      note(await client.move(uids, destination));
      left = left.slice(portion.length);
      if (performance.now() - began < QUICK_MS) size *= GROWTH;
    }
  } catch (error) {
    if (!hasMoved) throw error;
    throw new UserError('Перемещена только часть писем.', { code: 'MOVE_UNFINISHED', cause: error });
  }
  return { uidValidity, uids: places };
}

/** Returns the first groups that together have this many letters. */
function firstOf(groups: readonly FetchedMessage[][], letters: number): FetchedMessage[][] {
  let count = 0;
  return groups.filter((group) => {
    const isTaken = count < letters;
    count += group.length;
    return isTaken;
  });
}
