import { createRequire } from 'node:module';
import { join } from 'node:path';
import { buildProgram } from './build-program.ts';

await buildProgram();
// Electron's own command downloads it if needed, runs it with this folder and exits with its code.
process.argv.splice(2, Number.POSITIVE_INFINITY, join(import.meta.dirname, '..'));
createRequire(import.meta.url)('electron/cli.js');
