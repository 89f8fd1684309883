/*
 * Runs helper scripts in real Node child processes in place of Electron's utility processes. Code
 * loaded ahead of the script offers `process.parentPort` on top of the fork channel, and what the
 * child posts comes back as `message` events.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { requireReady } from './desktop.ts';
import { ShellEvents, strict } from './strict.ts';

/**
 * Runs before the script and provides Electron's `parentPort` instead of Node's channel. The process stays until it
 * is ended.
 */
const PARENT_PORT = `
  const send = process.send.bind(process);
  process.parentPort = { postMessage: (message) => void send(structuredClone(message)) };
  process.on('message', () => {});
  process.send = undefined;`;

class UtilityProcess extends ShellEvents {
  readonly #child: ChildProcess;
  constructor(path: string, args: string[]) {
    super('spawn', 'exit', 'message', 'error');
    const execArgv = ['--import', `data:text/javascript,${encodeURIComponent(PARENT_PORT)}`];
    this.#child = fork(path, args, { execArgv });
    // The child doesn't keep the program running.
    this.#child.unref();
    // The channel is a handle of its own and would keep the program alive even after the child is
    // released.
    this.#child.channel?.unref();
    for (const event of ['spawn', 'message']) {
      this.#child.on(event, (...values) => this.emit(event, ...values));
    }
    // Node gives a null code when a signal ended the child. Code 3 stays 3, and any signal becomes
    // 15.
    this.#child.on('exit', (code, signal) => this.emit('exit', code ?? (signal ? 15 : 0)));
  }
  get pid() {
    return this.#child.pid;
  }
  kill() {
    return this.#child.kill();
  }
}

export const utilityProcess = strict('utilityProcess', {
  fork(path: string, args: string[] = []) {
    requireReady('utilityProcess.fork');
    return strict('a utility process', new UtilityProcess(path, args)) as unknown as Electron.UtilityProcess;
  },
} satisfies Partial<typeof Electron.UtilityProcess>);
