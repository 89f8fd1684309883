import { endProcess } from './shell/linux/end-process.ts';
import { createLinuxShell } from './shell/linux/linux-shell.ts';
import { runProgram } from './start-up.ts';

// An unnoticed failure in the background must not end the program, where a letter may be half written.
process.on('unhandledRejection', (reason) => {
  console.error(reason instanceof Error ? reason.stack : reason);
});
endProcess(await runProgram({ shell: createLinuxShell(), env: process.env }));
