import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { app } from 'electron';

/**
 * The portable program unpacks itself into a folder that goes with it, and names its own file here. Undefined for an
 * installed one.
 */
export const portableProgram = () => process.env.PORTABLE_EXECUTABLE_FILE;

/**
 * Windows shows notices only of programs in its Start menu, so the shell makes an entry there, under the program's name.
 * Another name leaves that of an installed program alone.
 */
export function namePortableProgram(): void {
  app.setName(`${app.name} Portable`);
}

/** The entry leads into the folder that is about to go. */
export async function leaveStartMenu(): Promise<void> {
  const programs = join(app.getPath('appData'), 'Microsoft/Windows/Start Menu/Programs');
  await rm(join(programs, `${app.name}.lnk`), { force: true }).catch(console.error);
}
