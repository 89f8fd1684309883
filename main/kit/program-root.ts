import { join } from 'node:path';

/**
 * The folder that holds package.json, the built page and build-assets. The compiled program lies two levels below it as
 * well, in a folder of dist.
 */
export const PROGRAM_ROOT = join(import.meta.dirname, '../..');
/** Icons, and what a build brings along for its sign-ins and updates. */
export const RESOURCES = join(PROGRAM_ROOT, 'build-assets');
