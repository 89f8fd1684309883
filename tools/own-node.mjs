// Loaded before a program, it goes on in the program's own Node, which the packages bring along on Linux. It is found by
// its path: npm lets go of the link to it in node_modules/.bin when it leaves out the package for another processor.
// Plain JavaScript, because any Node from the one in "engines" on may begin.
import { existsSync, realpathSync } from 'node:fs';
import { join } from 'node:path';

const ownNode = join(import.meta.dirname, `../node_modules/node-linux-${process.arch}/bin/node`);

if (process.platform === 'linux') {
  if (!existsSync(ownNode)) {
    console.error('The packages of the program are missing. "npm start" installs them.');
    process.exit(1);
  }
  if (process.execPath !== realpathSync(ownNode)) await goOnIn(ownNode);
}

/** In place of this process where Node can do that, which is from version 22.15 on; otherwise below it. */
async function goOnIn(node) {
  const args = [...process.execArgv, ...process.argv.slice(1)];
  process.execve?.(node, [node, ...args], process.env);
  const { spawn } = await import('node:child_process');
  const program = spawn(node, args, { stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => program.kill(signal));
  const [code, signal] = await new Promise((resolve) => {
    program.on('exit', (...ending) => resolve(ending));
  });
  if (!signal) process.exit(code);
  process.removeAllListeners(signal);
  process.kill(process.pid, signal);
  // The signal is on its way.
  await new Promise(() => setTimeout(() => {}, 1000));
}
