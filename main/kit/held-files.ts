import { rename, rm } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { errorCode } from '../../shared/user-error.ts';

/** Another program, such as a virus scanner, may hold a file open on Windows for a moment. */
const RETRY_DELAYS_MS = [20, 45, 90, 180];
/** A folder can't be moved while any file in it is held, and each new one is looked at. */
const FOLDER_RETRY_DELAYS_MS = [...RETRY_DELAYS_MS, 500, 1000, 2000, 4000];
const HELD_BY_ANOTHER_PROGRAM = ['EPERM', 'EACCES', 'EBUSY'];

export const isHeld = (error: unknown): boolean => HELD_BY_ANOTHER_PROGRAM.includes(errorCode(error) ?? '');

type Move = (from: string, to: string) => void | Promise<void>;

export function moveOver(
  from: string,
  to: string,
  { platform = process.platform, move = rename }: { platform?: NodeJS.Platform; move?: Move } = {},
): Promise<void> {
  return whileHeld(async () => move(from, to), platform);
}

export function moveFolder(from: string, to: string): Promise<void> {
  return whileHeld(() => rename(from, to), process.platform, FOLDER_RETRY_DELAYS_MS);
}

/** Succeeds too when there is no such file. */
export function removeFile(path: string): Promise<void> {
  return whileHeld(() => rm(path, { force: true }));
}

/** Tries again for as long as another program usually holds a file that it looks through. */
export async function whileHeld<Result>(
  work: () => Promise<Result>,
  platform = process.platform,
  delays: readonly number[] = RETRY_DELAYS_MS,
): Promise<Result> {
  for (const delay of platform === 'win32' ? delays : []) {
    try {
      return await work();
    } catch (error) {
      if (!isHeld(error)) throw error;
      await wait(delay);
    }
  }
  return work();
}
