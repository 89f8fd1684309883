import { execFileSync } from 'node:child_process';
import { setTimeout as pause } from 'node:timers/promises';
import { startVirtualDisplay } from '../../tests/desktop/virtual-display.ts';
import { PASSWORD } from './debian.ts';
import type { Machine } from './machine.ts';

type Running = ReturnType<Machine['start']>;
/** `shown` describes the successful result; it is missing after a failure. */
type Outcome = { shown?: string | undefined; output: string };

/** The first commands of the README. */
export const firstCommands: Record<string, (machine: Machine, log: string) => Promise<Outcome>> = {
  async start(machine, log) {
    const display = await startVirtualDisplay();
    try {
      // In a terminal, where Enter agrees to install what is missing, and in a session whose keyring is still empty.
      const command = 'dbus-run-session -- script --quiet --return --command "npm start" /dev/null';
      const answers = { '[Y/n]': '\n', '[sudo] password': `${PASSWORD}\n` };
      const program = machine.start(command, { log, DISPLAY: display.name, answers });
      const isOpen = await comes(program, () => hasWindow(display.name));
      return await end(program, isOpen ? 'opened its window' : undefined);
    } finally {
      await display.close();
    }
  },
  async sandbox(machine, log) {
    const sandbox = machine.start('npm run sandbox', { log });
    const isReady = await comes(sandbox, () =>
      sandbox.output().includes('Velmora Mail работает в песочнице'),
    );
    return end(sandbox, isReady ? 'is ready' : undefined);
  },
  async test(machine, log) {
    const tests = machine.start('npm test', { log });
    const [code] = await tests.ended;
    const output = tests.output();
    const [count] = output.match(/^\d+ passed, \d+ failed$/m) ?? [];
    return { shown: code === 0 ? count : undefined, output };
  },
};

/** Waits until `isThere` returns true or the command ends. */
async function comes(program: Running, isThere: () => boolean): Promise<boolean> {
  while (program.isRunning()) {
    if (isThere()) return true;
    await pause(500);
  }
  return false;
}

/** Like Ctrl+C. */
async function end(program: Running, shown: string | undefined): Promise<Outcome> {
  program.kill('SIGINT');
  await program.ended;
  return { shown, output: program.output() };
}

function hasWindow(DISPLAY: string): boolean {
  try {
    const search = ['search', '--onlyvisible', '--name', '^Velmora Mail$'];
    return execFileSync('xdotool', search, { env: { ...process.env, DISPLAY }, stdio: 'pipe' }).length > 0;
  } catch {
    return false;
  }
}
