import { execFileSync } from 'node:child_process';
import { appendFileSync, chownSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { startOwned } from '../../tests/owned-process.ts';

export type User = 'root' | 'person' | 'guest';

const PROJECT = join(import.meta.dirname, '../..');
/** Variables that a machine needs to reach the same network as this computer. */
const NETWORK = /^(npm_config_registry|(https?|no|all)_proxy)$/i;

/**
 * Creates a machine with only Debian, Node and a fresh clone of the program. It shares this computer's network and
 * processors, and is removed at the latest when this process ends.
 */
export async function createMachine(options: { folder: string; debian: string; node: string; user: User }) {
  const { folder, debian, node, user } = options;
  const path = mkdtempSync(join(folder, 'machine-'));
  const remove = () => rmSync(path, { recursive: true, force: true, maxRetries: 5 });
  process.once('exit', remove);
  // Downloads of npm are kept for the next machines.
  const downloads = join(folder, `npm-of-${user}`);
  mkdirSync(downloads, { recursive: true });
  const id = { root: 0, person: 1000, guest: 1001 }[user];
  chownSync(downloads, id, id);

  /** Starts a shell command in the program's folder and appends its output to the log. Its questions may have answers. */
  function start(
    command: string,
    {
      log = '',
      DISPLAY = '',
      as = user,
      input = Buffer.of(),
      answers = undefined as Record<string, string> | undefined,
    } = {},
  ) {
    const network = Object.entries(process.env).filter(([name]) => NETWORK.test(name));
    const namespaces = ['--mount', '--pid', '--ipc', '--fork', '--kill-child'];
    const enter = [join(import.meta.dirname, 'enter.sh'), path, debian, node, as, command];
    // This process ignores gentler signals.
    const running = startOwned('setpriv', ['--pdeathsig', 'KILL', 'unshare', ...namespaces, ...enter], {
      ...Object.fromEntries(network),
      SHARED: DISPLAY ? `${downloads} /tmp/.X11-unix/X${DISPLAY.slice(1)}` : downloads,
      npm_config_cache: downloads,
      LANG: 'C.UTF-8',
      DISPLAY,
    });
    if (!answers) running.stdin.end(input);
    let output = '';
    running.stdout.setEncoding('utf8').on('data', (text) => {
      output += text;
      if (log) appendFileSync(log, text);
      for (const question in answers) if (text.includes(question)) running.stdin.write(answers[question]);
    });
    return { ...running, output: () => output };
  }

  /** Clones the committed files. */
  async function clone(): Promise<void> {
    const cloned = join(path, 'clone');
    execFileSync('git', ['clone', '--quiet', '--depth=1', `file://${PROJECT}`, cloned]);
    const packed = execFileSync('tar', ['-C', cloned, '-c', '.'], { maxBuffer: 2 ** 30 });
    const unpacking = start('mkdir velmora-mail && tar -x -C velmora-mail --no-same-owner', {
      input: packed,
    });
    const [code] = await unpacking.ended;
    if (code !== 0) throw new Error(unpacking.output());
  }

  await clone();
  return { start, remove };
}
export type Machine = Awaited<ReturnType<typeof createMachine>>;
