import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { app } from 'electron';
import { UserError } from '../../../shared/user-error.ts';
import { removeFile } from '../../kit/files/held-files.ts';
import { temporaryName } from '../../kit/files/replace-file.ts';
import { profileUnusable } from '../desktop-failures.ts';
import { takeFileLock } from '../file-lock.ts';

const LOCK = 'instance.lock';
/** The installer starts the program with this switch, only to have the running one close itself. */
const QUIT = '--quit';
/** Keeps the lock from being garbage-collected, which would release it. */
let held: ReturnType<typeof takeFileLock>;

/**
 * Allows one running instance per profile directory. Electron's lock belongs to its data directory, which also
 * contains the key of the secrets. Therefore that directory must be the profile's own, set before Electron is ready.
 */
export async function lockProfile(directory: string, onSecondStart: () => void): Promise<boolean> {
  try {
    await mkdir(directory, { recursive: true, mode: 0o700 });
    app.setPath('userData', directory);
    app.setPath('sessionData', directory);
    app.on('second-instance', (_, command) => {
      if (command.includes(QUIT)) app.quit();
      else onSecondStart();
    });
    if (!app.requestSingleInstanceLock()) {
      // Electron also returns false if it can't write to the directory.
      await requireRoom(directory);
      return false;
    }
    // On Windows, Electron doesn't notice an instance whose program file has another name.
    held = takeFileLock(join(directory, LOCK));
    if (held) return !process.argv.includes(QUIT);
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
