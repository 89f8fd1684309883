import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { createInterface } from 'node:readline/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { isInstalled } from './installed.mjs';
import { fail } from './terminal.mjs';

/** The exit code of apt. A "sudo" that refuses to start it has another one. */
const APT_FAILED = 100;

/**
 * Installs what is missing, named as packages name what they depend on, and returns whether apt succeeded. An ordinary
 * user is asked first.
 */
export async function installWithApt(missing) {
  // An installation that was cut off is finished first. One unreachable source of packages, which may not even be needed,
  // makes the update fail. Of packages separated by "|" the first one is installed that this system has.
  const commands = `dpkg --configure -a; apt-get update -q; apt-get satisfy -y --no-install-recommends -o DPkg::Lock::Timeout=600 "${missing}"`;
  const withoutSudo = `If you may not use "sudo", type this with the administrator's password, or ask the administrator to do it:

  su - -c '${commands}'

Then start again.`;
  const isRoot = process.getuid() === 0;
  if (!isRoot) {
    console.log(`Some programs are missing. This installs them:\n\n  sudo sh -c '${commands}'\n`);
    if (!(await agrees('Run it now?'))) fail(withoutSudo);
  }
  await waitForUpdates();
  // Ctrl+C also reaches apt, which may have to finish its work before it ends.
  process.on('SIGINT', () => {});
  const asRoot = ['sh', '-c', `export DEBIAN_FRONTEND=noninteractive; ${commands}`];
  const [program, ...args] = isRoot ? asRoot : ['sudo', ...asRoot];
  const { status, signal } = spawnSync(program, args, { stdio: ['ignore', 'inherit', 'inherit'] });
  if (signal) process.exit(1);
  if (!isRoot && status !== 0 && status !== APT_FAILED) {
    fail(`\nThe programs could not be installed. ${withoutSudo}`);
  }
  return status === 0;
}

/** Asks in the terminal; without one the answer is no. */
async function agrees(question) {
  if (!process.stdin.isTTY || !process.stdout.isTTY || !isInstalled('sudo')) return false;
  const terminal = createInterface({ input: process.stdin, output: process.stdout });
  // Ctrl+C and Ctrl+D close the terminal without an answer.
  const closed = new Promise((resolve) => terminal.once('close', () => resolve('no')));
  const answer = await Promise.race([terminal.question(`${question} [Y/n] `), closed]);
  terminal.close();
  return /^(y|yes|д|да)?$/i.test(answer.trim());
}

/** The system's own updates may keep apt busy for minutes. Of its locks, apt itself waits only for that of dpkg. */
async function waitForUpdates() {
  const locks = ['/var/lib/apt/lists/lock', '/var/cache/apt/archives/lock']
    .filter((path) => existsSync(path))
    .map((path) => `:${statSync(path).ino} `);
  const isBusy = () => {
    const held = readFileSync('/proc/locks', 'utf8');
    return locks.some((lock) => held.includes(lock));
  };
  if (isBusy()) console.log('The system is looking for updates. This goes on when it has finished...');
  while (isBusy()) await pause(1000);
}
