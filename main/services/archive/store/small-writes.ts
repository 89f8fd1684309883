import type { MessageSummary } from '../../../../shared/mail/message.ts';
import type { ArchivedRef } from '../mail-archive.ts';
import { archiveCancelled } from './archive-error.ts';
import type { DiskSpace } from './disk-space.ts';
import { encryptedBytes } from './message-frames.ts';
import type { OpenArchive } from './open-archive.ts';
import type { StagedFiles } from './staged-files.ts';

/** The messages of one answer of a mail server come within this time. */
const GATHERING_MS = 5;

/** A message that is held in memory as a whole. */
export type SmallWrite = {
  archive: OpenArchive;
  ref: ArchivedRef;
  summary: MessageSummary;
  messageId: string;
  content: Uint8Array;
  /** Throws when the message is no longer to be stored. */
  assertActive: () => void;
};
type Outcome = 'stored' | 'replaced' | 'known';
type Waiting = SmallWrite & PromiseWithResolvers<Outcome>;
type Written = Waiting & { blob: string };

type Dependencies = { staged: StagedFiles; space: DiskSpace; untilDeleted: () => Promise<void> };

/**
 * Collects the small messages that arrive within a moment and writes them together: the disk takes hardly longer to
 * keep many small files than one.
 */
export function createSmallWrites({ staged, space, untilDeleted }: Dependencies) {
  let waiting: Waiting[] = [];

  async function storeWaiting(): Promise<void> {
    const batch = waiting;
    waiting = [];
    try {
      await store(await write(await leaveOutStored(batch)));
    } catch (error) {
      for (const { reject } of batch) reject(error);
    }
  }

  async function leaveOutStored(batch: readonly Waiting[]): Promise<Waiting[]> {
    const [first] = batch;
    if (!first) return [];
    const refs = batch.map(({ ref }) => ref);
    const areStored = await first.archive.areStored(refs);
    return batch.filter(({ resolve }, index) => {
      if (areStored[index]) resolve('known');
      return !areStored[index];
    });
  }

  async function write(batch: readonly Waiting[]): Promise<Written[]> {
    const [first] = batch;
    if (!first) return [];
    const { archive } = first;
    const expectedBytes = batch.reduce((bytes, { content }) => bytes + encryptedBytes(content.length), 0);
    const share = { expectedBytes, reservedBytes: 0, writtenBytes: 0, nextSpaceCheck: 0 };
    await space.reserve(share, () => {}, expectedBytes);
    const blobs = await staged.take(archive, batch.length);
    const written = batch.map((one, index) => Object.assign(one, { blob: blobs[index] ?? '' }));
    try {
      await archive.letters.write(
        written.map(({ blob, messageId, content }) => ({ blob, messageId, content })),
      );
      space.noteWritten(share, expectedBytes);
      return written;
    } catch (error) {
      for (const blob of blobs) await staged.discard(archive, blob, 0);
      throw error;
    } finally {
      space.release(share);
    }
  }

  async function store(written: readonly Written[]): Promise<void> {
    await untilDeleted();
    // Nothing may wait between this look and the order to store, so that a deletion comes before or after all of it.
    const batch = written.filter(isWanted);
    const storing = batch[0]?.archive.ask(
      'addMessages',
      batch.map(({ ref, summary, blob, content }) => {
        const size = content.length;
        return { ref, summary, file: { blob, size, storedBytes: encryptedBytes(size) } };
      }),
    );
    try {
      const haveReplaced = (await storing) ?? [];
      for (const [index, { resolve }] of batch.entries())
        resolve(haveReplaced[index] ? 'replaced' : 'stored');
      await discard(
        written.filter((one) => !batch.includes(one)),
        archiveCancelled(),
      );
    } catch (error) {
      await discard(written, error);
    }
  }

  async function discard(written: readonly Written[], reason: unknown): Promise<void> {
    for (const { archive, blob, content, reject } of written) {
      await staged.discard(archive, blob, encryptedBytes(content.length));
      reject(reason);
    }
  }

  return (write: SmallWrite): Promise<Outcome> => {
    const entry = { ...write, ...Promise.withResolvers<Outcome>() };
    waiting.push(entry);
    if (waiting.length === 1) setTimeout(storeWaiting, GATHERING_MS);
    return entry.promise;
  };
}

function isWanted({ assertActive }: Waiting): boolean {
  try {
    assertActive();
    return true;
  } catch {
    return false;
  }
}
