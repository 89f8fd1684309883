import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

// Halves the time that loading takes. The cache lies beside the packages, where no other user can write.
enableCompileCache(join(import.meta.dirname, '../node_modules/.cache/velmora'));

const { createLinuxShell } = await import('./shell/linux/linux-shell.ts');
const { runProgram } = await import('./start-up.ts');
process.exit(await runProgram({ shell: createLinuxShell(), env: process.env }));
