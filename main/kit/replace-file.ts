import { randomUUID } from 'node:crypto';
import { mkdir, open, readdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { errorCode } from '../../shared/user-error.ts';
import { writeFailure } from './write-failure.ts';

/** Another program, such as a virus scanner, may hold a file open on Windows for a moment. */
const WINDOWS_RETRY_DELAYS_MS = [20, 45, 90, 180];
const HELD_BY_ANOTHER_PROGRAM = ['EPERM', 'EACCES', 'EBUSY'];

/** Puts a complete new file in the place of `path`, or leaves what was there. Only the owner may read it. */
export async function replaceFile(path: string, content: Buffer): Promise<void> {
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    await writeTemporary(temporary, content, () => moveOver(temporary, path));
  } catch (error) {
    throw writeFailure(error, 'Проверьте диск и повторите.');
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
    await rm(temporary, { force: true }).catch(() => {});
  }
}

export function moveOver(
  from: string,
  to: string,
  { platform = process.platform, move = rename } = {},
): Promise<void> {
  return whileHeld(() => move(from, to), platform);
}

/** Tries again for as long as another program usually holds a file that it looks through. */
export async function whileHeld<Result>(
  work: () => Promise<Result>,
  platform = process.platform,
): Promise<Result> {
  const delays = platform === 'win32' ? WINDOWS_RETRY_DELAYS_MS : [];
  for (const delay of delays) {
    try {
      return await work();
    } catch (error) {
      if (!HELD_BY_ANOTHER_PROGRAM.includes(errorCode(error) ?? '')) throw error;
      await wait(delay);
    }
  }
  return work();
}
