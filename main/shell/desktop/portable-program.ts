import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { app } from 'electron';
import { PORTABLE_NAME } from '../../kit/system/app-id.ts';

/** The path of the portable program, which unpacks itself into a temporary folder; undefined if the program is installed. */
export const portableProgram = () => process.env.PORTABLE_EXECUTABLE_FILE;

/** Removes Electron's entry from the start menu, because it points into that temporary folder. */
export async function leaveStartMenu(): Promise<void> {
  const programs = join(app.getPath('appData'), 'Microsoft/Windows/Start Menu/Programs');
  await rm(join(programs, `${PORTABLE_NAME}.lnk`), { force: true }).catch(console.error);
}
