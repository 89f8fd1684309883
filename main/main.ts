import { keepCompiledCode } from './compiled-code.ts';

keepCompiledCode();
const { createLinuxShell } = await import('./shell/linux/linux-shell.ts');
const { runProgram } = await import('./start-up.ts');
process.exit(await runProgram({ shell: createLinuxShell(), env: process.env }));
