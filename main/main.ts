import { keepCompiledCode } from './compiled-code.ts';

// A background step that fails unnoticed must not end the program over a letter that is being written.
process.on('unhandledRejection', (reason) => {
  console.error(reason instanceof Error ? reason.stack : reason);
});
keepCompiledCode();
const { createLinuxShell } = await import('./shell/linux/linux-shell.ts');
const { runProgram } = await import('./start-up.ts');
process.exit(await runProgram({ shell: createLinuxShell(), env: process.env }));
