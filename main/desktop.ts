import { join } from 'node:path';
import { app } from 'electron';
import { createElectronShell } from './shell/desktop/electron-shell.ts';
import { runProgram } from './start-up.ts';

const shell = createElectronShell({ preload: join(import.meta.dirname, '../dist/preload.cjs') });

// Not awaited: the system's "ready" comes only when this file has been worked off.
void runProgram({ shell, env: process.env }).then((code) => app.exit(code));
