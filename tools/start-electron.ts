import { createRequire } from 'node:module';
import { join } from 'node:path';
import { buildProgram } from './build-program.ts';

await buildProgram();
// Its own command downloads the shell when it isn't there yet, runs it with this folder, and ends as it ends.
process.argv.splice(2, Number.POSITIVE_INFINITY, join(import.meta.dirname, '..'));
createRequire(import.meta.url)('electron/cli.js');
