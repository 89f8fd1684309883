import { rename, rm } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { errorCode } from '../../../shared/user-error.ts';

/** On Windows another program, such as a virus scanner, may lock a file for a moment. */
const RETRY_DELAYS_MS = [20, 45, 90, 180];
/** A folder can't be moved while any of its files is locked, and scanners open each new file. */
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

/** Succeeds if the file doesn't exist. */
export function removeFile(path: string): Promise<void> {
  return whileHeld(() => rm(path, { force: true }));
}

/** Repeats the work for as long as a virus scanner usually locks a file. */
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
