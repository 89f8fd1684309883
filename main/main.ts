import { createLinuxShell } from './shell/linux/linux-shell.ts';
import { runProgram } from './start-up.ts';

process.exit(await runProgram({ shell: createLinuxShell(), env: process.env }));
