import type { createSerialQueue } from '../../kit/waiting/serial-queue.ts';
import type { MessageFiles } from './message-files.ts';
import type { OpenArchive } from './open-archive.ts';

type Dependencies = {
  files: MessageFiles;
  isRead: (blob: string) => boolean;
  inTurn: ReturnType<typeof createSerialQueue>;
};

/** Returns the function that deletes the files of deleted messages. Its runs never overlap. */
export function createGarbageCollection({ files, isRead, inTurn }: Dependencies) {
  async function run({ ask }: OpenArchive): Promise<void> {
    let last = '';
    for (;;) {
      const blobs = await ask('garbageAfter', last);
      if (blobs.length === 0) return;
      last = blobs.at(-1) ?? last;
      const removals = await Promise.all(blobs.map(remove));
      await ask(
        'forgetGarbage',
        blobs.filter((_, position) => removals[position]),
      );
    }
  }

  /** Returns false if the file is being read or another program holds it open. A later run deletes it. */
  async function remove(blob: string): Promise<boolean> {
    if (isRead(blob)) return false;
    try {
      await files.remove(blob);
      return true;
    } catch {
      return false;
    }
  }

  return (archive: OpenArchive): Promise<void> => inTurn(() => run(archive));
}
