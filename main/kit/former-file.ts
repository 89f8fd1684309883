import { link, readFile } from 'node:fs/promises';
import { moveOver, removeFile } from './held-files.ts';
import { replaceFile } from './replace-file.ts';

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
    /** Brings the former content back, and keeps a damaged one for whoever can make something of it. */
    async restore(): Promise<void> {
      const content = await readFile(former);
      await rename(damaged).catch(() => {});
      await replaceFile(path, content);
    },
    /** Leaves no file in its place. */
    putAside: () => moveOver(path, damaged),
    async remove(): Promise<void> {
      await removeFile(former);
      await removeFile(damaged);
    },
  };
}
