import { flushCompileCache } from 'node:module';

/**
 * Ends this process at once. `process.exit` would wait for pending system calls, such as a slow name lookup or a
 * keyring that is asking for its password.
 */
export function endProcess(code: number): never {
  flushCompileCache();
  // Replaces this program by another one, which doesn't wait for its threads.
  process.execve?.('/bin/sh', ['sh', '-c', `exit ${code}`]);
  process.exit(code);
}
