// Node 12 must be able to read this file.
import { spawn } from 'node:child_process';

export function fail(message) {
  console.error(message);
  process.exit(1);
}

/** Runs npm in this terminal and returns whether it succeeded. It ends together with this process. */
export function runNpm(args, options) {
  // On Windows npm is a script, which only a shell can start.
  const command = process.platform === 'win32' ? ['cmd', '/c', 'npm'] : ['npm'];
  // No package needs its install script.
  const quietly = ['--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error'];
  const [program, ...rest] = [...command, ...args, ...quietly];
  const env = {
    ...process.env,
    // An old npm uses what the program's own Node advises against.
    NODE_NO_WARNINGS: '1',
    // Some networks inspect connections with a certificate that only the system knows. Debian's Node reads it by itself.
    // Node refuses to start with both this and the older option for the same.
    NODE_USE_SYSTEM_CA: /--use-openssl-ca/.test(process.env.NODE_OPTIONS) ? '' : '1',
  };
  const npm = spawn(program, rest, { stdio: 'inherit', env, ...options });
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
