import { copyFile, link } from 'node:fs/promises';
import { moveOver, removeFile } from './held-files.ts';
import { temporaryName } from './replace-file.ts';

/** Keeps the previous version of a file in the same folder. */
export function createFormerFile(path: string) {
  const former = `${path}.former`;
  const damaged = `${path}.damaged`;

  /** A hard link needs no copying. Drives without hard links, such as memory sticks, get a copy. */
  const keepAs = (name: string) => link(path, name).catch(() => copyFile(path, name));

  return {
    path: former,
    /**
     * Puts a new file in place of the last one, which becomes the former. If this is interrupted, both names lead to
     * complete files that share no data on the disk.
     */
    async replaceBy(next: string): Promise<void> {
      const last = temporaryName(path);
      await keepAs(last).catch(() => {});
      try {
        await moveOver(next, path);
        // This fails before the first write, when there is nothing to keep. Otherwise the older version stays.
        await moveOver(last, former).catch(() => {});
      } finally {
        await removeFile(last).catch(() => {});
      }
    },
    /** Call this before replacing a damaged file: its content may still be recovered by hand. */
    async keepDamaged(): Promise<void> {
      await removeFile(damaged).catch(() => {});
      await keepAs(damaged).catch(() => {});
    },
    /** Moves the damaged file away without a replacement. */
    putAside: () => moveOver(path, damaged),
    removeDamaged: () => removeFile(damaged),
    async remove(): Promise<void> {
      await removeFile(former);
      await removeFile(damaged);
    },
  };
}
