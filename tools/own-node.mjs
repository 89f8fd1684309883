// Loaded before a program, this continues in the program's own Node, which is one of the packages on Linux. The path
// is fixed, because npm removes the link in node_modules/.bin when it leaves out the package for another processor.
// This is plain JavaScript, because any Node that "engines" allows may start it.
import { accessSync, constants, existsSync, realpathSync } from 'node:fs';
import { join } from 'node:path';

const ownNode = join(import.meta.dirname, `../node_modules/node-linux-${process.arch}/bin/node`);

if (process.platform === 'linux') {
  if (!existsSync(ownNode)) {
    console.error('The packages of the program are missing. "npm start" installs them.');
    process.exit(1);
  }
  requireStartable(ownNode);
  if (process.execPath !== realpathSync(ownNode)) await goOnIn(ownNode);
}

/** Memory sticks and some partitions for data are set up so that no program in them can be started. */
function requireStartable(file) {
  try {
    accessSync(file, constants.X_OK);
  } catch {
    console.error(
      'No program may be started from this disk. Copy this folder to your home folder and start there.',
    );
    process.exit(1);
  }
}

/** Replaces this process where Node can do that, from version 22.15 on; otherwise starts a child process. */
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
  // Waits for the signal to arrive.
  await new Promise(() => setTimeout(() => {}, 1000));
}
