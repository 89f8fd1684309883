// Node 12 must be able to read this file.
import { spawn } from 'node:child_process';

export function fail(message) {
  console.error(message);
  process.exit(1);
}

/** Runs npm in this terminal and returns whether it succeeded. It ends together with this process. */
export function runNpm(args, options) {
  const quietly = ['--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error'];
  // On Windows npm is a script, which only a shell can start.
  const shell = process.platform === 'win32';
  const npm = spawn('npm', [...args, ...quietly], { stdio: 'inherit', shell, ...options });
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'];
  const stop = () => {
    // After a gentler signal npm goes on for minutes.
    npm.kill('SIGKILL');
    process.exit(1);
  };
  for (const signal of signals) process.on(signal, stop);
  return new Promise((resolve) => {
    npm.on('exit', (code) => {
      for (const signal of signals) process.removeListener(signal, stop);
      resolve(code === 0);
    });
  });
}
