import { Readable } from 'node:stream';
import type { ArchivedRef } from './archive-keys.ts';
import { messageKeys } from './archive-keys.ts';
import { storedLetter } from './index/message-record.ts';
import type { RawLetter } from './mail-archive.ts';
import type { MessageFiles } from './message-files.ts';
import type { OpenArchive } from './open-archive.ts';
import type { StoredLetter } from './stored-letter.ts';

type Dependencies = { files: MessageFiles; onClosed: (archive: OpenArchive) => void };

export type MessageStreams = ReturnType<typeof createMessageStreams>;

/** Opens stored messages as streams. A file isn't deleted while it is being read, even if its message is. */
export function createMessageStreams({ files, onClosed }: Dependencies) {
  const open = new Map<Readable, { blob: string; closed: Promise<void> }>();
  const letters = new WeakMap<Readable, StoredLetter>();

  return {
    async open(archive: OpenArchive, ref: ArchivedRef): Promise<RawLetter | null> {
      const message = await archive.ask('findMessage', ref);
      if (!message) return null;
      const { blob, size } = message;
      const letter = storedLetter(messageKeys(archive.keys, ref).id, message);
      const stream = Readable.from(files.read(archive.keys, letter, size), { objectMode: false });
      letters.set(stream, letter);
      const closed = new Promise<void>((resolve) => {
        stream.once('close', () => {
          open.delete(stream);
          resolve();
          onClosed(archive);
        });
      });
      open.set(stream, { blob, closed });
      return { stream, size };
    },

    /** Returns the letter of a stream that was opened here, also after the stream has ended. */
    letterOf: (stream: Readable | undefined): StoredLetter | undefined => stream && letters.get(stream),

    isRead: (blob: string): boolean => [...open.values()].some((reader) => reader.blob === blob),

    async closeAll(): Promise<void> {
      const readers = [...open];
      for (const [stream] of readers) stream.destroy();
      await Promise.all(readers.map(([, { closed }]) => closed));
    },
  };
}
