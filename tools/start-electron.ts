import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { buildProgram } from './build-program.ts';

await buildProgram();
/** Its package gives the path of the binary, and downloads it before when it isn't there. */
const electron: string = createRequire(import.meta.url)('electron');
const program = spawn(electron, [join(import.meta.dirname, '..')], { stdio: 'inherit' });
const [code] = await once(program, 'exit');
process.exit(code ?? 1);
