import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { app } from 'electron';
import { PORTABLE_NAME } from '../../kit/app-id.ts';

/**
 * The portable program unpacks itself into a folder that goes with it, and names its own file here. Undefined for an
 * installed one.
 */
export const portableProgram = () => process.env.PORTABLE_EXECUTABLE_FILE;

/** The shell's entry there leads into the folder that is about to go. */
export async function leaveStartMenu(): Promise<void> {
  const programs = join(app.getPath('appData'), 'Microsoft/Windows/Start Menu/Programs');
  await rm(join(programs, `${PORTABLE_NAME}.lnk`), { force: true }).catch(console.error);
}
