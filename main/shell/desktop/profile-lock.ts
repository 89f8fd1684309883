import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { app } from 'electron';
import { UserError } from '../../../shared/user-error.ts';
import { removeFile } from '../../kit/held-files.ts';
import { temporaryName } from '../../kit/replace-file.ts';
import { profileUnusable } from '../desktop-failures.ts';
import { takeFileLock } from '../file-lock.ts';

const LOCK = 'instance.lock';
/** What nothing refers to any more is cleared away, and the lock with it. */
let held: ReturnType<typeof takeFileLock>;

/**
 * One running program per directory: the shell's lock belongs to its data directory. That also holds what the system
 * needs to unlock the program's secrets, so it has to be the profile's own, and the shell must know it before it starts.
 */
export async function lockProfile(directory: string, onSecondStart: () => void): Promise<boolean> {
  try {
    await mkdir(directory, { recursive: true, mode: 0o700 });
    app.setPath('userData', directory);
    app.setPath('sessionData', directory);
    app.on('second-instance', onSecondStart);
    if (!app.requestSingleInstanceLock()) {
      // The shell gives the same answer where it can write nothing.
      await requireRoom(directory);
      return false;
    }
    // Programs whose files have different names don't notice each other on Windows.
    held = takeFileLock(join(directory, LOCK));
    if (held) return true;
  } catch (cause) {
    throw profileUnusable(directory, cause);
  }
  throw new UserError('Этот профиль уже открыт в другой копии программы. Закройте её и повторите.');
}

export function releaseProfile(): void {
  held?.close();
  held = undefined;
}

async function requireRoom(directory: string): Promise<void> {
  const trial = temporaryName(join(directory, LOCK));
  try {
    await writeFile(trial, Buffer.alloc(4096));
  } finally {
    await removeFile(trial);
  }
}
