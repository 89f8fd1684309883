import { keepCompiledCode } from '../../main/compiled-code.ts';
import { buildPageIfOlder } from '../build-page.ts';

/** The program as ever, except that it says on its output where others may look into its window. */
keepCompiledCode();
await buildPageIfOlder();
const { createLinuxShell } = await import('../../main/shell/linux/linux-shell.ts');
const { runProgram } = await import('../../main/start-up.ts');
const shell = createLinuxShell({ onDevToolsAddress: (address) => console.log(address) });
process.exit(await runProgram({ shell, env: process.env }));
