import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const abandon = new Set<() => void>();
process.once('exit', () => {
  // The newest first: a program still writes into the folder that was made for it.
  for (const clear of [...abandon].reverse()) clear();
});

/** A folder that is removed at the latest when this process ends. */
export function temporaryFolder(name: string) {
  const path = mkdtempSync(join(tmpdir(), `velmora-${name}-`));
  // A program that has just been killed may still be writing its last file.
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

/** Starts a program that ends, with all it started itself, at the latest when this process ends or is killed. */
export function startOwned(command: string, args: readonly string[], env: NodeJS.ProcessEnv = process.env) {
  const child = spawn('setpriv', ['--pdeathsig', 'TERM', command, ...args], {
    stdio: ['pipe', 'pipe', 'pipe'],
    detached: true,
    // Servers lie where an ordinary user's PATH does not look.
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
    /** The end of what it wrote to its error output. */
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

/** Its children get the signal too, which spares waiting until each notices that its parent is gone. */
function signalGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  if (child.pid && isRunning(child)) process.kill(-child.pid, signal);
}
