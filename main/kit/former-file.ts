import { link } from 'node:fs/promises';
import { moveOver, removeFile } from './held-files.ts';

/**
 * What a file was before its last write, in the same folder. It costs no writing: the content just keeps a name when the
 * new one takes its place, and lies elsewhere on the disk.
 */
export function createFormerFile(path: string) {
  const former = `${path}.former`;
  const damaged = `${path}.damaged`;

  async function rename(name: string): Promise<void> {
    await removeFile(name);
    await link(path, name);
  }

  return {
    path: former,
    /** To be called before the file is replaced. Some drives know only one name for a file, and do without. */
    keep: () => rename(former).catch(() => {}),
    /** To be called before a damaged file is replaced: somebody may still make something of it. */
    keepDamaged: () => rename(damaged).catch(() => {}),
    /** Leaves no file in its place. */
    putAside: () => moveOver(path, damaged),
    removeDamaged: () => removeFile(damaged),
    async remove(): Promise<void> {
      await removeFile(former);
      await removeFile(damaged);
    },
  };
}
