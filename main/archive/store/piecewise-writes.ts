import type { Readable } from 'node:stream';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import { UserError } from '../../../shared/user-error.ts';
import { archiveIncomplete, diskLowOr } from './archive-error.ts';
import type { ArchivedRef } from './archive-keys.ts';
import { type MessageKeys, messageKeys } from './archive-keys.ts';
import { type DiskSpace, spaceShare } from './disk-space.ts';
import type { MailArchive } from './mail-archive.ts';
import type { MessageFiles } from './message-files.ts';
import { encryptedBlobBytes } from './message-frames.ts';
import type { MessageStreams } from './message-streams.ts';
import type { OpenArchive } from './open-archive.ts';
import { assertWriteActive, type RunningWrite, type RunningWrites } from './running-writes.ts';
import type { StagedFiles } from './staged-files.ts';

type Dependencies = {
  ready: () => Promise<OpenArchive>;
  running: RunningWrites;
  staged: StagedFiles;
  files: MessageFiles;
  letterOf: MessageStreams['letterOf'];
  space: DiskSpace;
  collectGarbage: (archive: OpenArchive) => Promise<void>;
  /** Called after a letter was stored without a word filter. */
  noteWordless: (archive: OpenArchive) => void;
};

type Message = {
  ref: ArchivedRef;
  summary: MessageSummary;
  source: Readable;
  expectedSize: number | undefined;
};

/**
 * Stores messages of any length, piece by piece. An interrupted write leaves nothing behind. A message read from this
 * archive shares the file of the one it was read from.
 */
export function createMessageWrites(dependencies: Dependencies): MailArchive['put'] {
  const { ready, running, staged, files, letterOf, space, collectGarbage, noteWordless } = dependencies;

  async function store(
    archive: OpenArchive,
    write: RunningWrite,
    { ref, summary, source, expectedSize }: Message,
  ): Promise<boolean> {
    const { signal } = write;
    const destroySource = () => source.destroy();
    signal?.addEventListener('abort', destroySource);
    const share = spaceShare(expectedSize === undefined ? undefined : encryptedBlobBytes(expectedSize));
    let blob = '';
    let progress: 'begun' | 'staged' | 'stored' = 'begun';
    try {
      const [isKnown] = await archive.areStored([ref]);
      assertWriteActive(write);
      if (isKnown) return false;
      [blob = ''] = await staged.take(archive);
      progress = 'staged';
      const content = wholeMessage(write, source, expectedSize);
      const stored = letterOf(source);
      const same = stored && (await files.share(stored.blob, blob)) ? stored : undefined;
      // A shared file takes no space, so a moved letter stays readable while the disk is nearly full.
      if (!same) await space.reserve(share, () => assertWriteActive(write), share.expectedBytes ?? 0);
      const maxSize = expectedSize ?? Number.MAX_SAFE_INTEGER;
      const size = same
        ? await verifiedSize(content)
        : await files.write(archive.keys, blob, write.place.id, content, maxSize, {
            async before(bytes) {
              await space.reserveFrame(share, () => assertWriteActive(write), bytes);
              assertWriteActive(write);
            },
            written(bytes) {
              space.noteWritten(share, bytes);
              write.unfinishedBytes = share.writtenBytes;
            },
          });
      assertWriteActive(write);
      await files.finish(blob);
      await running.untilDeleted();
      // No `await` between this check and the call to `addMessage`: a deletion then happens before or after both.
      assertWriteActive(write);
      write.unfinishedBytes = 0;
      const file = { blob, size, storedBytes: encryptedBlobBytes(size), same };
      const hasReplaced = await archive.ask('addMessage', ref, summary, file);
      progress = 'stored';
      noteWordless(archive);
      if (hasReplaced) await collectGarbage(archive);
      return true;
    } catch (error) {
      // If the write was cancelled, report that instead of the error it led to.
      if (progress !== 'stored') assertWriteActive(write);
      throw diskLowOr(error);
    } finally {
      signal?.removeEventListener('abort', destroySource);
      source.destroy();
      space.release(share);
      if (progress === 'staged') {
        await staged.discard(archive, [{ blob, storedBytes: share.writtenBytes }]);
      }
    }
  }

  return async (ref, summary, source, { expectedSize, signal } = {}) => {
    requireStream(source);
    // Without a listener, an early error would end the program. Reading the stream reports it later.
    source.on('error', () => {});
    let archive: OpenArchive;
    let place: MessageKeys;
    try {
      if (expectedSize !== undefined) requireSize(expectedSize);
      signal?.throwIfAborted();
      archive = await ready();
      signal?.throwIfAborted();
      place = messageKeys(archive.keys, ref);
    } catch (error) {
      source.destroy();
      throw diskLowOr(error);
    }
    const other = running.find(place.id);
    if (other) {
      source.destroy();
      await other.done;
      signal?.throwIfAborted();
      return false;
    }
    const write = running.begin(place, signal, source);
    const message = { ref, summary, source, expectedSize };
    const storing = store(archive, write, message).finally(() => running.end(write));
    write.done = storing;
    return storing;
  };
}

/** Fails if the source has more or fewer bytes than the server announced. */
async function* wholeMessage(
  write: RunningWrite,
  source: Readable,
  expectedSize: number | undefined,
): AsyncGenerator<Uint8Array> {
  let size = 0;
  for await (const chunk of source as AsyncIterable<Uint8Array>) {
    assertWriteActive(write);
    size += chunk.length;
    if (expectedSize !== undefined && size > expectedSize) {
      throw archiveIncomplete('Размер загруженного письма отличается от указанного сервером.');
    }
    yield chunk;
  }
  assertWriteActive(write);
  if (expectedSize !== undefined && size < expectedSize) {
    throw archiveIncomplete('Письмо загружено не полностью.');
  }
}

/** Reads a stored message to its end, so that a damaged file isn't shared. Returns its size. */
async function verifiedSize(content: AsyncIterable<Uint8Array>): Promise<number> {
  let size = 0;
  for await (const { length } of content) size += length;
  return size;
}

function requireStream(source: Readable): void {
  const isStream = typeof source?.destroy === 'function' && Symbol.asyncIterator in source;
  if (!isStream) throw new UserError('Нужен поток исходного письма.');
}

function requireSize(size: number): void {
  const isPossible =
    Number.isSafeInteger(size) && size >= 0 && encryptedBlobBytes(size) <= Number.MAX_SAFE_INTEGER;
  if (!isPossible) throw new UserError('Некорректный размер письма.');
}
