import { flushCompileCache } from 'node:module';

/**
 * Ends this process at once. `process.exit` waits for each call to the system that is under way: a server's name that
 * nobody knows, or the keyring, for as long as it asks for its password.
 */
export function endProcess(code: number): never {
  flushCompileCache();
  // A new program takes this one's place without asking its threads.
  process.execve?.('/bin/sh', ['sh', '-c', `exit ${code}`]);
  process.exit(code);
}
