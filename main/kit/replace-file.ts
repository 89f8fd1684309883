import { mkdir, open, readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { moveOver, removeFile } from './held-files.ts';
import { writeFailure } from './write-failure.ts';

/** Of a file that goes when the program starts again, if it is still there. */
export const temporaryName = (path: string) => `${path}.${crypto.randomUUID()}.tmp`;

/**
 * Puts a complete new file in the place of `path`, or leaves what was there. Only the owner may read it: Windows knows no
 * such mode, there the user's own folder keeps others out.
 */
export async function replaceFile(
  path: string,
  content: Buffer,
  putInPlace = (next: string) => moveOver(next, path),
): Promise<void> {
  const temporary = temporaryName(path);
  try {
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    await writeTemporary(temporary, content, () => putInPlace(temporary));
  } catch (error) {
    throw writeFailure(error, 'Проверьте диск и повторите.');
  }
  await settleNames(dirname(path));
}

/**
 * Until the folder itself is on the disk, a power failure brings back the former file: a letter that was sent seconds ago
 * would lie among the drafts as if it never had been. Windows can't be asked for it.
 */
async function settleNames(directory: string): Promise<void> {
  if (process.platform === 'win32') return;
  try {
    await using folder = await open(directory);
    await folder.sync();
  } catch {
    // Some network drives know no such thing. The new file is in its place all the same.
  }
}

const UNFINISHED = /\.[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\.tmp$/;

/** Removes what killed programs left of their writes. Nobody may be replacing a file in this directory meanwhile. */
export async function removeUnfinishedFiles(directory: string): Promise<void> {
  const names = await readdir(directory).catch(() => []);
  const unfinished = names.filter((name) => UNFINISHED.test(name));
  await Promise.allSettled(unfinished.map((name) => rm(join(directory, name))));
}

/** Writes a new file to its end. What `putInPlace` then leaves of it is removed. */
export async function writeTemporary(
  temporary: string,
  content: Uint8Array | Readable,
  putInPlace: () => Promise<void>,
): Promise<void> {
  try {
    const file = await open(temporary, 'wx', 0o600);
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await putInPlace();
  } finally {
    await removeFile(temporary).catch(() => {});
  }
}
