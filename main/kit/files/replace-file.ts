import { mkdir, open, readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { moveOver, removeFile } from './held-files.ts';
import { writeFailure } from './write-failure.ts';

/** The name of an unfinished file. The next start of the program removes leftovers with this ending. */
export const temporaryName = (path: string) => `${path}.${crypto.randomUUID()}.tmp`;

/**
 * Replaces `path` by a complete new file, or leaves the old one. Only the owner can read it; on Windows, which has no
 * such mode, the user's folder is protected instead.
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
 * Flushes the folder. Without this, a power failure could restore the former file, and a letter sent seconds ago
 * would be a draft again. Windows has no such call.
 */
async function settleNames(directory: string): Promise<void> {
  if (process.platform === 'win32') return;
  try {
    await using folder = await open(directory);
    await folder.sync();
  } catch {
    // Some network drives can't flush folders. The new file is in place anyway.
  }
}

const UNFINISHED = /\.[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\.tmp$/;

/** Removes unfinished files of killed programs. No file in this directory may be written meanwhile. */
export async function removeUnfinishedFiles(directory: string): Promise<void> {
  const names = await readdir(directory).catch(() => []);
  const unfinished = names.filter((name) => UNFINISHED.test(name));
  await Promise.allSettled(unfinished.map((name) => rm(join(directory, name))));
}

/** Writes a complete temporary file and calls `putInPlace`. Afterwards a leftover temporary file is removed. */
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
