import { UserError } from '../../../shared/user-error.ts';
import { refusalOf } from '../../kit/mail-refusal.ts';
import type { BatchInput } from '../access/mail-access.ts';
import type { CopiedUids, FetchedMessage, ImapClient } from '../imap/imap-client.ts';
import { copiedBefore, withoutSecondCopies } from './earlier-copies.ts';

/** How many letters are copied before their originals are removed. Slow servers need seconds for each. */
const FIRST_PORTION = 10;
/** After a quick portion the next one is this many times as large. Its answer must come within a minute, too. */
const GROWTH = 10;
const QUICK_MS = 3_000;

/**
 * Moves letters of the open folder on a server without MOVE. It goes in portions, so that only letters of the last one can
 * be in both folders when an answer is lost. Fails with the code MOVE_UNFINISHED if some letters were moved, but not all.
 */
export async function moveByCopying(
  client: ImapClient,
  letters: readonly FetchedMessage[],
  destination: string,
  input: Pick<BatchInput, 'copying' | 'noteCopying' | 'othersDoIt'>,
): Promise<CopiedUids> {
  const { copying, noteCopying } = input;
  let left = letters;
  let uidValidity = '';
  const places = new Map<number, number>();
  let hasMoved = false;
  const note = (moved: CopiedUids) => {
    hasMoved = true;
    uidValidity = moved.uidValidity;
    for (const [from, to] of moved.uids) places.set(from, to);
  };
  try {
    if (copying) {
      const copied = await copiedBefore(client, letters, destination, copying);
      if (copied.uids.size > 0) {
        await client.remove([...copied.uids.keys()]);
        note(copied);
        left = left.filter(({ uid }) => !copied.uids.has(uid));
      }
    }
    for (let size = FIRST_PORTION; left.length > 0; ) {
      const began = performance.now();
      const uids = left.slice(0, size).map(({ uid }) => uid);
      await noteCopying?.({ last: Math.max(...uids), ...(await nextCopy(client, destination)) });
      note(await client.move(uids, destination));
      left = left.slice(size);
      if (performance.now() - began < QUICK_MS) size *= GROWTH;
    }
  } catch (error) {
    if (!hasMoved) throw error;
    // The next attempt doesn't find these letters any more.
    await withoutSecondCopies(client, destination, { uidValidity, uids: places }, input);
    throw new UserError('Перемещена только часть писем.', { code: 'MOVE_UNFINISHED', cause: error });
  }
  return { uidValidity, uids: places };
}

/** The UID that the next copy will get. A refusal is ignored: if the folder is missing, the copying fails with that reason. */
async function nextCopy(client: ImapClient, destination: string) {
  try {
    return await client.nextUid(destination);
  } catch (error) {
    if (refusalOf(error) !== 'request') throw error;
    return { uid: 1, uidValidity: '' };
  }
}
