import { join } from 'node:path';

/**
 * The folder with package.json, the built page and build-assets. The compiled program also lies two levels below it,
 * in a folder of dist.
 */
export const PROGRAM_ROOT = join(import.meta.dirname, '../..');
export const RESOURCES = join(PROGRAM_ROOT, 'build-assets');
