import { randomUUID } from 'node:crypto';
import type { Readable } from 'node:stream';
import type { MessageSummary } from '../../../../shared/mail/message.ts';
import { UserError } from '../../../../shared/user-error.ts';
import type { AskIndex } from '../index/index-client.ts';
import type { ArchivedRef, MailArchive } from '../mail-archive.ts';
import { archiveCancelled, archiveIncomplete, diskLowOr } from './archive-error.ts';
import { type ArchiveKeys, type MessagePlace, messageKeys } from './archive-keys.ts';
import type { DiskSpace, SpaceShare } from './disk-space.ts';
import type { MessageFiles } from './message-files.ts';
import { encryptedBytes } from './message-frames.ts';

export type OpenArchive = {
  ask: AskIndex;
  keys: ArchiveKeys;
  /** Names for new files that the index knows already. */
  stagedBlobs: string[];
};
type PutOptions = NonNullable<Parameters<MailArchive['put']>[3]>;

const STAGED_AT_ONCE = 32;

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
      const known = await archive.ask('findFile', ref);
      const isKnown = known !== undefined && (await files.exists(known));
      assertActive(write);
      if (isKnown) return false;
      await space.reserve(write, () => assertActive(write), write.expectedBytes ?? 0);
      blob = await takeBlob(archive);
      progress = 'staged';
      const size = await writeFile(archive, write, blob);
      assertActive(write);
      await files.finish(blob);
      while (deletions.size > 0) await Promise.allSettled(deletions);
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
      if (progress === 'staged') await discard(archive, write, blob);
    }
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

  /** Works on a full disk too, because it needs no new row unless the file is held open. */
  async function discard({ ask }: OpenArchive, write: Write, blob: string): Promise<void> {
    try {
      await files.remove(blob);
      write.writtenBytes = 0;
      await ask('unstage', blob);
    } catch {
      // What isn't noted now becomes garbage when the archive is opened again.
      await ask('discard', blob, write.writtenBytes).catch(() => {});
    }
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

/** The index learns many names at once, because each time it waits for the disk. */
async function takeBlob({ ask, stagedBlobs }: OpenArchive): Promise<string> {
  const staged = stagedBlobs.pop();
  if (staged !== undefined) return staged;
  const blob = randomUUID();
  const others = Array.from({ length: STAGED_AT_ONCE - 1 }, () => randomUUID());
  await ask('stage', [blob, ...others]);
  stagedBlobs.push(...others);
  return blob;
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
