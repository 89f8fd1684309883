import { createLinuxShell } from '../../main/shell/linux/linux-shell.ts';
import { runProgram } from '../../main/start-up.ts';
import { buildPageIfOlder } from '../build-page.ts';

/** The program as ever, except that it says on its output where others may look into its window. */
await buildPageIfOlder();
const shell = createLinuxShell({ onDevToolsAddress: (address) => console.log(address) });
process.exit(await runProgram({ shell, env: process.env }));
