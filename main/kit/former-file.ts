import { copyFile, link } from 'node:fs/promises';
import { moveOver, removeFile } from './held-files.ts';
import { temporaryName } from './replace-file.ts';

/** What a file was before its last write, in the same folder. */
export function createFormerFile(path: string) {
  const former = `${path}.former`;
  const damaged = `${path}.damaged`;

  /**
   * Gives the last content one more name, which costs no writing. A drive on which a file can have only one, such as a
   * memory stick, gets a copy.
   */
  const keepAs = (name: string) => link(path, name).catch(() => copyFile(path, name));

  return {
    path: former,
    /**
     * Puts a new file in the place of the last one, which becomes the former. Wherever this is cut short, both names lead
     * to whole files that have nothing in common on the disk.
     */
    async replaceBy(next: string): Promise<void> {
      const last = temporaryName(path);
      await keepAs(last).catch(() => {});
      try {
        await moveOver(next, path);
        // Before the first write there was nothing to keep. Otherwise the one before the last does as well.
        await moveOver(last, former).catch(() => {});
      } finally {
        await removeFile(last).catch(() => {});
      }
    },
    /** To be called before a damaged file is replaced: somebody may still make something of it. */
    async keepDamaged(): Promise<void> {
      await removeFile(damaged).catch(() => {});
      await keepAs(damaged).catch(() => {});
    },
    /** Leaves no file in its place. */
    putAside: () => moveOver(path, damaged),
    removeDamaged: () => removeFile(damaged),
    async remove(): Promise<void> {
      await removeFile(former);
      await removeFile(damaged);
    },
  };
}
