import { randomUUID } from 'node:crypto';
import type { MessageFiles } from './message-files.ts';
import type { OpenArchive } from './open-archive.ts';

/** The index learns many names at once, because each time it waits for the disk. */
const STAGED_AT_ONCE = 64;

export type StagedFiles = ReturnType<typeof createStagedFiles>;

/** Files that the index knows before they are there, so that a crash can't leave one behind unnoticed. */
export function createStagedFiles(files: Pick<MessageFiles, 'remove'>) {
  return {
    async take({ ask, stagedBlobs }: OpenArchive, count = 1): Promise<string[]> {
      const taken = stagedBlobs.splice(0, count);
      if (taken.length === count) return taken;
      const fresh = Array.from({ length: count - taken.length + STAGED_AT_ONCE }, () => randomUUID());
      await ask('stage', fresh);
      taken.push(...fresh.splice(0, count - taken.length));
      stagedBlobs.push(...fresh);
      return taken;
    },

    /** Works on a full disk too, because it needs no new row unless the file is held open. */
    async discard({ ask }: OpenArchive, blob: string, writtenBytes: number): Promise<void> {
      try {
        await files.remove(blob);
        await ask('unstage', blob);
      } catch {
        // What isn't noted now becomes garbage when the archive is opened again.
        await ask('discard', blob, writtenBytes).catch(() => {});
      }
    },
  };
}
