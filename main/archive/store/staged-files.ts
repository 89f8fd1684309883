import { randomUUID } from 'node:crypto';
import type { StoredFile } from './index/message-writes.ts';
import type { MessageFiles } from './message-files.ts';
import type { OpenArchive } from './open-archive.ts';

/** Names are recorded in batches of this size, because each call waits for the disk. */
const STAGED_AT_ONCE = 256;

type StagedFile = Pick<StoredFile, 'blob' | 'storedBytes'>;
export type StagedFiles = ReturnType<typeof createStagedFiles>;

/** Files whose names are recorded in the index before they are created, so that a crash leaves no unknown file. */
export function createStagedFiles(files: Pick<MessageFiles, 'remove'>) {
  return {
    async take({ ask, stagedBlobs }: OpenArchive, count = 1): Promise<string[]> {
      const taken = stagedBlobs.splice(0, count);
      if (taken.length === count) return taken;
      // Names with the same beginning are neighbours in the index, so storing many letters changes few of its pages.
      const beginning = randomUUID().slice(0, 8);
      const fresh = Array.from(
        { length: count - taken.length + STAGED_AT_ONCE },
        () => beginning + randomUUID().slice(8),
      );
      await ask('stage', fresh);
      taken.push(...fresh.splice(0, count - taken.length));
      stagedBlobs.push(...fresh);
      return taken;
    },

    /** Deletes staged files. This works on a full disk too, unless a file is held open: only then is a new row needed. */
    async discard({ ask }: OpenArchive, staged: readonly StagedFile[]): Promise<void> {
      const removals = await Promise.allSettled(staged.map(({ blob }) => files.remove(blob)));
      const gone = staged.filter((_, index) => removals[index]?.status === 'fulfilled');
      const held = staged.filter((file) => !gone.includes(file));
      // If this fails, the files become garbage when the archive is next opened.
      const noted = [
        gone.length > 0 &&
          ask(
            'unstage',
            gone.map(({ blob }) => blob),
          ),
        held.length > 0 && ask('discard', held),
      ];
      await Promise.allSettled(noted);
    },
  };
}
