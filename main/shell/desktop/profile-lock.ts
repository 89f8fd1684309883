import { mkdir } from 'node:fs/promises';
import { app } from 'electron';
import { profileUnusable } from '../desktop-failures.ts';

/**
 * One running program per directory: the shell's lock belongs to its data directory. That also holds what the system
 * needs to unlock the program's secrets, so it has to be the profile's own, and the shell must know it before it starts.
 */
export async function lockProfile(directory: string, onSecondStart: () => void): Promise<boolean> {
  try {
    await mkdir(directory, { recursive: true, mode: 0o700 });
    app.setPath('userData', directory);
    app.setPath('sessionData', directory);
  } catch (cause) {
    throw profileUnusable(directory, cause);
  }
  app.on('second-instance', onSecondStart);
  return app.requestSingleInstanceLock();
}
