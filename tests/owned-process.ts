import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const abandon = new Set<() => void>();
process.once('exit', () => {
  // Newest first, because programs write into folders that were created before them.
  for (const clear of [...abandon].reverse()) {
    try {
      clear();
    } catch (error) {
      // An error here would stop the process from ending, and the rest would not be cleared.
      console.error(error);
    }
  }
});

/** Creates a folder that is removed at the latest when this process ends. */
export function temporaryFolder(name: string) {
  const path = mkdtempSync(join(tmpdir(), `velmora-${name}-`));
  // A killed program may still be writing its last file, so removing is retried.
  const patiently = { recursive: true, force: true, maxRetries: 5, retryDelay: 50 };
  const clear = () => rmSync(path, patiently);
  abandon.add(clear);
  return {
    path,
    async remove() {
      await rm(path, patiently);
      abandon.delete(clear);
    },
  };
}

/** Starts a program. It ends, with all processes that it has started, at the latest when this process ends or is killed. */
export function startOwned(command: string, args: readonly string[], env: NodeJS.ProcessEnv = process.env) {
  const child = spawn('setpriv', ['--pdeathsig', 'TERM', command, ...args], {
    stdio: ['pipe', 'pipe', 'pipe'],
    detached: true,
    // Servers are in a folder that an ordinary user's PATH doesn't include.
    env: { ...env, PATH: `${process.env.PATH}:/usr/sbin` },
  });
  const ended = once(child, 'exit');
  let errors = '';
  child.stderr.on('data', (text) => {
    errors = `${errors}${text}`.slice(-20_000);
  });
  const kill = (signal: NodeJS.Signals) => signalGroup(child, signal);
  const clear = () => kill('SIGKILL');
  abandon.add(clear);
  ended.then(
    () => abandon.delete(clear),
    () => abandon.delete(clear),
  );
  return {
    processId: child.pid,
    stdin: child.stdin,
    stdout: child.stdout,
    ended,
    isRunning: () => isRunning(child),
    /** Returns the end of the program's error output. */
    errors: () => errors,
    kill,
    async stop() {
      if (!isRunning(child)) return;
      kill('SIGTERM');
      const late = setTimeout(kill, 5000, 'SIGKILL');
      await ended;
      clearTimeout(late);
    },
  };
}
export type OwnedProcess = ReturnType<typeof startOwned>;

const isRunning = (child: ChildProcess) => child.exitCode === null && child.signalCode === null;

/** Signals the children too, so that nobody waits until they notice the end of their parent. */
function signalGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  if (child.pid && isRunning(child)) process.kill(-child.pid, signal);
}
