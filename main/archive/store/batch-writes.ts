/*
 * Stores a batch of small letters with one combined write and one index call. Letters that another
 * write is already storing are only waited for; the others are registered as running writes and
 * get staged files. Their contents are written first, and only then do their summaries and files
 * go to the index. Files that the index didn't take over are discarded at the end, and the disk
 * reservation is released after success and failure alike.
 */
import { diskLowOr } from './archive-error.ts';
import { messageKeys } from './archive-keys.ts';
import { type DiskSpace, spaceShare } from './disk-space.ts';
import type { StoredFile } from './index/message-writes.ts';
import type { MailArchive, SmallLetter } from './mail-archive.ts';
import { encryptedBlobBytes, FRAME_BYTES } from './message-frames.ts';
import type { MessageStreams } from './message-streams.ts';
import type { OpenArchive } from './open-archive.ts';
import { assertWriteActive, type RunningWrite, type RunningWrites } from './running-writes.ts';
import type { StagedFiles } from './staged-files.ts';

type Dependencies = {
  ready: () => Promise<OpenArchive>;
  running: RunningWrites;
  staged: StagedFiles;
  letterOf: MessageStreams['letterOf'];
  space: DiskSpace;
  collectGarbage: (archive: OpenArchive) => Promise<void>;
  noteStored: () => void;
};
type Letter = SmallLetter & { write: RunningWrite };
type StagedLetter = Letter & { file: StoredFile };

/** Stores small letters together: flushing many files hardly takes longer than one. Leaves no partial ones. */
export function createBatchWrites(dependencies: Dependencies): MailArchive['putAll'] {
  const { ready, running, staged, letterOf, space, collectGarbage, noteStored } = dependencies;

  async function store(archive: OpenArchive, letters: readonly Letter[]): Promise<void> {
    if (letters.length === 0) return;
    // Letters that the archive has already share their files, which takes no space.
    const expectedBytes = letters.reduce(
      (bytes, { content, source }) => bytes + (letterOf(source) ? 0 : encryptedBlobBytes(content.length)),
      0,
    );
    // One share covers the whole batch, so its space is reserved, noted as written and released
    // together.
    const share = spaceShare(expectedBytes);
    let unfinished: StagedLetter[] = [];
    try {
      // Without a preferred size, the full amount is reserved or the batch fails before anything
      // is written. A batch whose letters all share existing files skips the check, so low disk
      // space doesn't stop it here.
      if (expectedBytes > 0) await space.reserve(share, () => {}, expectedBytes);
      const blobs = await staged.take(archive, letters.length);
      // From here on, a failure in any later step makes `finally` discard these files.
      unfinished = letters.map((letter, index) => ({ ...letter, file: newFile(letter, blobs[index]) }));
      const written = await archive.letters.write(
        unfinished.map(({ file, write, source }) => {
          return { ...file, messageId: write.place.id, same: letterOf(source) };
        }),
        Buffer.concat(letters.map(({ content }) => content)),
      );
      space.noteWritten(share, expectedBytes);
      await running.untilDeleted();
      // No `await` between this check and the call to `addMessages`: a deletion then happens before or after both.
      const active = unfinished.filter(({ write }) => isActive(write));
      // A preview that the summary brings along is kept; otherwise the one found while writing is
      // used.
      const summaries = active.map(({ summary, file }) => {
        return summary.preview ? summary : { ...summary, preview: written.get(file.blob)?.preview ?? '' };
      });
      const files = active.map(({ file }) => {
        const { words, same } = written.get(file.blob) ?? {};
        return { ...file, words, same };
      });
      const hasReplaced = await archive.ask('addMessages', JSON.stringify(summaries), files);
      // The index refers to these files now, so they must leave the list before anything else can
      // fail. Otherwise `finally` would discard the files of stored messages.
      unfinished = unfinished.filter((letter) => !active.includes(letter));
      noteStored();
      if (hasReplaced) await collectGarbage(archive);
      // The check for cancelled letters comes last, so that they don't keep the rest of the batch
      // from being stored.
      for (const { write } of unfinished) assertWriteActive(write);
    } catch (error) {
      throw diskLowOr(error);
    } finally {
      // `noteWritten` has already taken the written bytes off the share. This gives back the full
      // reservation if the write failed, and nothing after a successful one.
      space.release(share);
      const left = unfinished.map(({ file }) => file);
      if (left.length > 0) await staged.discard(archive, left);
    }
  }

  return async (letters, { signal } = {}) => {
    signal?.throwIfAborted();
    const archive = await ready();
    signal?.throwIfAborted();
    const others: Promise<unknown>[] = [];
    const own: Letter[] = [];
    for (const letter of letters) {
      const place = messageKeys(archive.keys, letter.summary);
      const other = running.find(place.id);
      if (other) others.push(other.done);
      else own.push({ ...letter, write: running.begin(place, signal) });
    }
    const storing = store(archive, own).finally(() => {
      for (const { write } of own) running.end(write);
    });
    // There is no `await` since the writes began, so another call that finds one of them waits for
    // the whole batch.
    for (const { write } of own) write.done = storing;
    const all = [storing, ...others];
    // Waits until all writes have ended before a failure is reported. `Promise.all` alone would
    // reject while others are still running.
    await Promise.allSettled(all);
    await Promise.all(all);
  };
}

function newFile({ content }: SmallLetter, blob = ''): StoredFile {
  if (content.length > FRAME_BYTES) throw new Error('Only letters of one frame are stored together');
  return { blob, size: content.length, storedBytes: encryptedBlobBytes(content.length) };
}

function isActive({ signal, isCancelled }: RunningWrite): boolean {
  return !signal?.aborted && !isCancelled;
}
