import { randomUUID } from 'node:crypto';
import { mkdir, open, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { errorCode } from '../../shared/user-error.ts';

/** Another program, such as a virus scanner, may hold a file open on Windows for a moment. */
const WINDOWS_RETRY_DELAYS_MS = [20, 45, 90, 180];
const HELD_BY_ANOTHER_PROGRAM = ['EPERM', 'EACCES', 'EBUSY'];

/** Puts a complete new file in the place of `path`, or leaves what was there. Only the owner may read it. */
export async function replaceFile(path: string, content: Buffer): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    const file = await open(temporary, 'wx', 0o600);
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await moveOver(temporary, path);
  } finally {
    await rm(temporary, { force: true });
  }
}

export async function moveOver(
  from: string,
  to: string,
  { platform = process.platform, move = rename } = {},
): Promise<void> {
  const delays = platform === 'win32' ? WINDOWS_RETRY_DELAYS_MS : [];
  for (const delay of delays) {
    try {
      return await move(from, to);
    } catch (error) {
      if (!HELD_BY_ANOTHER_PROGRAM.includes(errorCode(error) ?? '')) throw error;
      await wait(delay);
    }
  }
  return move(from, to);
}
