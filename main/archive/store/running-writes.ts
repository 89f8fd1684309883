import type { Readable } from 'node:stream';
import { archiveCancelled } from './archive-error.ts';
import type { MessageKeys } from './archive-keys.ts';

export type RunningWrite = {
  readonly place: MessageKeys;
  readonly signal: AbortSignal | undefined;
  /** Undefined if the message is held in memory. */
  readonly source: Readable | undefined;
  isCancelled: boolean;
  /** Bytes on the disk that the index doesn't count yet. */
  unfinishedBytes: number;
  /** Settles when the message is stored or its partial file is deleted. */
  done: Promise<unknown>;
};

export type RunningWrites = ReturnType<typeof createRunningWrites>;

/** Tracks messages being stored, so that none is stored twice at a time and a deletion can cancel it. */
export function createRunningWrites() {
  const writes = new Map<string, RunningWrite>();
  /** Running deletions. No message may be stored between their steps. */
  const deletions = new Set<Promise<unknown>>();

  return {
    find: (id: string): RunningWrite | undefined => writes.get(id),

    begin(place: MessageKeys, signal: AbortSignal | undefined, source?: Readable): RunningWrite {
      const done = Promise.resolve();
      const write = { place, signal, source, isCancelled: false, unfinishedBytes: 0, done };
      writes.set(place.id, write);
      return write;
    },

    end({ place }: RunningWrite): void {
      writes.delete(place.id);
    },

    /** Cancels the writes of messages that are about to be deleted. */
    cancel(isMeant: (place: MessageKeys) => boolean): void {
      for (const write of writes.values()) {
        if (!isMeant(write.place)) continue;
        write.isCancelled = true;
        write.source?.destroy();
      }
    },

    /** Delays the storing of messages until `deletion` has settled. */
    holdDuring(deletion: Promise<unknown>): void {
      deletions.add(deletion);
      const release = () => deletions.delete(deletion);
      deletion.then(release, release);
    },

    async untilDeleted(): Promise<void> {
      while (deletions.size > 0) await Promise.allSettled(deletions);
    },

    positionsIn(epoch: string): number[] {
      const places = [...writes.values()].map(({ place }) => place);
      return places.filter((place) => place.epoch === epoch).map(({ position }) => position);
    },

    unfinishedBytes: (): number =>
      [...writes.values()].reduce((bytes, { unfinishedBytes }) => bytes + unfinishedBytes, 0),

    async settled(): Promise<void> {
      await Promise.allSettled([...writes.values()].map(({ done }) => done));
    },
  };
}

/** Throws if the write was cancelled. */
export function assertWriteActive({ signal, isCancelled }: RunningWrite): void {
  signal?.throwIfAborted();
  if (isCancelled) throw archiveCancelled();
}
