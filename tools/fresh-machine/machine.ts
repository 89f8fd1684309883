import { execFileSync, spawn } from 'node:child_process';
import { chownSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';

export type User = 'root' | 'person';

const PROJECT = join(import.meta.dirname, '../..');
/** What a machine takes over from this computer, to reach the same network. */
const NETWORK = /^(NODE_EXTRA_CA_CERTS|SSL_CERT_FILE|npm_config_registry|(https?|no|all)_proxy)$/i;

/**
 * A computer with nothing on it but Debian, Node and a fresh clone of the program. It shares the network and the processors
 * with this one, and keeps what is installed on it until `remove()`.
 */
export function createMachine(options: { folder: string; debian: string; node: string; user: User }) {
  const { folder, debian, node, user } = options;
  const path = mkdtempSync(join(folder, 'machine-'));
  // Only what npm has downloaded is kept from one machine to the next.
  const downloads = join(folder, `npm-of-${user}`);
  mkdirSync(downloads, { recursive: true });
  if (user === 'person') chownSync(downloads, 1000, 1000);

  /** Starts a command of a shell in the folder of the program. */
  function start(command: string, { DISPLAY = '', as = user, input = Buffer.of() } = {}) {
    const network = Object.entries(process.env).filter(([name]) => NETWORK.test(name));
    const enter = [join(import.meta.dirname, 'enter.sh'), path, debian, as, command];
    const child = spawn('unshare', ['--mount', '--pid', '--ipc', '--fork', '--kill-child', ...enter], {
      // A group of its own, so that all of it can get the signal that Ctrl+C sends.
      detached: true,
      env: {
        ...Object.fromEntries(network),
        PATH: `${join(node, 'bin')}:/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin`,
        SHARED: [node, downloads, ...(DISPLAY ? [`/tmp/.X11-unix/X${DISPLAY.slice(1)}`] : [])].join(' '),
        npm_config_cache: downloads,
        LANG: 'C.UTF-8',
        DISPLAY,
      },
    });
    child.stdin.end(input);
    let output = '';
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', (text) => {
        output += text;
      });
    }
    const ended = new Promise<number>((resolve) => child.on('close', (code) => resolve(code ?? 1)));
    return {
      ended,
      output: () => output,
      isRunning: () => child.exitCode === null && child.signalCode === null,
      interrupt: () => child.pid && process.kill(-child.pid, 'SIGINT'),
    };
  }

  /** What is committed here, as somebody else would clone it. */
  async function clone(): Promise<void> {
    const cloned = join(path, 'clone');
    execFileSync('git', ['clone', '--quiet', '--depth=1', `file://${PROJECT}`, cloned]);
    const packed = execFileSync('tar', ['-C', cloned, '-c', '.'], { maxBuffer: 2 ** 30 });
    const unpacking = start('mkdir velmora-mail && tar -x -C velmora-mail --no-same-owner', {
      input: packed,
    });
    if ((await unpacking.ended) !== 0) throw new Error(unpacking.output());
  }
  return { start, clone, path, remove: () => rmSync(path, { recursive: true, force: true }) };
}
export type Machine = ReturnType<typeof createMachine>;
