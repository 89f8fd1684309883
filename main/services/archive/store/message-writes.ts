import type { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import type { MessageSummary } from '../../../../shared/mail/message.ts';
import { UserError } from '../../../../shared/user-error.ts';
import type { ArchivedRef, MailArchive } from '../mail-archive.ts';
import { archiveCancelled, archiveIncomplete, diskLowOr } from './archive-error.ts';
import { type MessagePlace, messageKeys } from './archive-keys.ts';
import type { DiskSpace, SpaceShare } from './disk-space.ts';
import type { MessageFiles } from './message-files.ts';
import { encryptedBytes, FRAME_BYTES } from './message-frames.ts';
import type { OpenArchive } from './open-archive.ts';
import { createSmallWrites } from './small-writes.ts';
import { createStagedFiles } from './staged-files.ts';

type PutOptions = NonNullable<Parameters<MailArchive['put']>[3]>;

/** A message that is being stored. */
type Write = SpaceShare & {
  readonly place: MessagePlace;
  readonly source: Readable;
  readonly signal: AbortSignal | undefined;
  readonly expectedSize: number | undefined;
  isCancelled: boolean;
  /** Its row has been asked for, so it is no longer counted as unfinished. */
  isCommitting: boolean;
  done: Promise<boolean>;
};

type Dependencies = {
  ready: () => Promise<OpenArchive>;
  files: MessageFiles;
  space: DiskSpace;
  collectGarbage: (archive: OpenArchive) => Promise<void>;
};

export type MessageWrites = ReturnType<typeof createMessageWrites>;

/** Stores messages, each at most once at a time. What is interrupted leaves nothing behind. */
export function createMessageWrites({ ready, files, space, collectGarbage }: Dependencies) {
  const writes = new Map<string, Write>();
  /** Deletions that go on; no message may slip in between their steps. */
  const deletions = new Set<Promise<unknown>>();
  const untilDeleted = async () => {
    while (deletions.size > 0) await Promise.allSettled(deletions);
  };
  const staged = createStagedFiles(files);
  const addSmall = createSmallWrites({ staged, space, untilDeleted });

  async function put(
    ref: ArchivedRef,
    summary: MessageSummary,
    source: Readable,
    { expectedSize, signal }: PutOptions = {},
  ): Promise<boolean> {
    requireStream(source);
    // An early failure waits in the stream until it is read.
    source.on('error', () => {});
    let archive: OpenArchive;
    let place: MessagePlace;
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
    const running = writes.get(place.id);
    if (running) {
      source.destroy();
      await running.done;
      signal?.throwIfAborted();
      return false;
    }
    const write: Write = {
      place,
      source,
      signal,
      expectedSize,
      expectedBytes: expectedSize === undefined ? undefined : encryptedBytes(expectedSize),
      reservedBytes: 0,
      writtenBytes: 0,
      nextSpaceCheck: 0,
      isCancelled: false,
      isCommitting: false,
      done: Promise.resolve(false),
    };
    writes.set(place.id, write);
    write.done = store(archive, write, ref, summary).finally(() => writes.delete(place.id));
    return write.done;
  }

  async function store(
    archive: OpenArchive,
    write: Write,
    ref: ArchivedRef,
    summary: MessageSummary,
  ): Promise<boolean> {
    const { source, signal } = write;
    const destroySource = () => source.destroy();
    signal?.addEventListener('abort', destroySource);
    let blob = '';
    let progress: 'begun' | 'staged' | 'stored' = 'begun';
    try {
      if (isSmall(write)) return await storeSmall(archive, write, ref, summary);
      const [isKnown] = await archive.areStored([ref]);
      assertActive(write);
      if (isKnown) return false;
      await space.reserve(write, () => assertActive(write), write.expectedBytes ?? 0);
      [blob = ''] = await staged.take(archive);
      progress = 'staged';
      const size = await writeFile(archive, write, blob);
      assertActive(write);
      await files.finish(blob);
      await untilDeleted();
      // Nothing may wait between this look and the order to store, so that a deletion comes before both or after both.
      assertActive(write);
      write.isCommitting = true;
      const file = { blob, size, storedBytes: write.writtenBytes };
      const hasReplaced = await archive.ask('addMessage', ref, summary, file);
      progress = 'stored';
      if (hasReplaced) await collectGarbage(archive);
      return true;
    } catch (error) {
      // What a cancelled write runs into follows from its cancellation.
      if (progress !== 'stored') assertActive(write);
      throw diskLowOr(error);
    } finally {
      signal?.removeEventListener('abort', destroySource);
      source.destroy();
      space.release(write);
      if (progress === 'staged') await staged.discard(archive, blob, write.writtenBytes);
    }
  }

  async function storeSmall(
    archive: OpenArchive,
    write: Write,
    ref: ArchivedRef,
    summary: MessageSummary,
  ): Promise<boolean> {
    const outcome = await addSmall({
      archive,
      ref,
      summary,
      messageId: write.place.id,
      content: await buffer(wholeMessage(write)),
      assertActive: () => assertActive(write),
    });
    if (outcome === 'replaced') await collectGarbage(archive);
    return outcome !== 'known';
  }

  function writeFile({ keys }: OpenArchive, write: Write, blob: string): Promise<number> {
    const maxSize = write.expectedSize ?? Number.MAX_SAFE_INTEGER;
    return files.write(keys, blob, write.place.id, wholeMessage(write), maxSize, {
      async before(bytes) {
        await space.reserveFrame(write, () => assertActive(write), bytes);
        assertActive(write);
      },
      written: (bytes) => space.noteWritten(write, bytes),
    });
  }

  return {
    put,

    /** Ends the writes of messages that are about to be deleted. */
    cancel(isMeant: (place: MessagePlace) => boolean): void {
      for (const write of writes.values()) {
        if (!isMeant(write.place)) continue;
        write.isCancelled = true;
        write.source.destroy();
      }
    },

    /** Keeps messages from being stored until `deletion` has settled. */
    holdDuring(deletion: Promise<unknown>): void {
      deletions.add(deletion);
      const release = () => deletions.delete(deletion);
      deletion.then(release, release);
    },

    positionsIn(epoch: string): number[] {
      const places = [...writes.values()].map(({ place }) => place);
      return places.filter((place) => place.epoch === epoch).map(({ position }) => position);
    },

    unfinishedBytes(): number {
      const unfinished = [...writes.values()].filter(({ isCommitting }) => !isCommitting);
      return unfinished.reduce((bytes, { writtenBytes }) => bytes + writtenBytes, 0);
    },

    async settled(): Promise<void> {
      await Promise.allSettled([...writes.values()].map(({ done }) => done));
    },
  };
}

/** One frame, held in memory as a whole. */
function isSmall({ expectedSize }: Write): boolean {
  return expectedSize !== undefined && expectedSize <= FRAME_BYTES;
}

function assertActive({ signal, isCancelled }: Write): void {
  signal?.throwIfAborted();
  if (isCancelled) throw archiveCancelled();
}

/** Fails instead of handing on more or less than the server announced. */
async function* wholeMessage(write: Write): AsyncGenerator<Uint8Array> {
  const { source, expectedSize = Number.MAX_SAFE_INTEGER } = write;
  let size = 0;
  for await (const chunk of source as AsyncIterable<Uint8Array>) {
    assertActive(write);
    size += chunk.length;
    if (size > expectedSize) {
      throw archiveIncomplete('Размер загруженного письма отличается от указанного сервером.');
    }
    yield chunk;
  }
  assertActive(write);
  if (write.expectedSize !== undefined && size < write.expectedSize) {
    throw archiveIncomplete('Письмо загружено не полностью.');
  }
}

function requireStream(source: Readable): void {
  const isStream = typeof source?.destroy === 'function' && Symbol.asyncIterator in source;
  if (!isStream) throw new UserError('Нужен поток исходного письма.');
}

function requireSize(size: number): void {
  const isPossible =
    Number.isSafeInteger(size) && size >= 0 && encryptedBytes(size) <= Number.MAX_SAFE_INTEGER;
  if (!isPossible) throw new UserError('Некорректный размер письма.');
}
