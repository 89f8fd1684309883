import { endProcess } from './shell/linux/end-process.ts';
import { createLinuxShell } from './shell/linux/linux-shell.ts';
import { runProgram } from './start-up.ts';

// A background step that fails unnoticed must not end the program over a letter that is being written.
process.on('unhandledRejection', (reason) => {
  console.error(reason instanceof Error ? reason.stack : reason);
});
endProcess(await runProgram({ shell: createLinuxShell(), env: process.env }));
