import { Readable } from 'node:stream';
import { messageKeys } from './archive-keys.ts';
import type { ArchivedRef, RawLetter } from './mail-archive.ts';
import type { MessageFiles } from './message-files.ts';
import type { OpenArchive } from './open-archive.ts';

type Dependencies = { files: MessageFiles; onClosed: (archive: OpenArchive) => void };

/** Opens stored messages as streams. A file isn't deleted while it is being read, even if its message is. */
export function createMessageStreams({ files, onClosed }: Dependencies) {
  const open = new Map<Readable, { blob: string; closed: Promise<void> }>();

  return {
    async open(archive: OpenArchive, ref: ArchivedRef): Promise<RawLetter | null> {
      const message = await archive.ask('findMessage', ref);
      if (!message) return null;
      const { blob, size } = message;
      const { id } = messageKeys(archive.keys, ref);
      const stream = Readable.from(files.read(archive.keys, blob, id, size), { objectMode: false });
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

    isRead: (blob: string): boolean => [...open.values()].some((reader) => reader.blob === blob),

    async closeAll(): Promise<void> {
      const readers = [...open];
      for (const [stream] of readers) stream.destroy();
      await Promise.all(readers.map(([, { closed }]) => closed));
    },
  };
}
