import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { accessSync, constants, existsSync, readFileSync, symlinkSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { fail, runNpm } from './terminal.mjs';

/** Installs the packages of the program, among them its own Node on Linux. */
export async function installPackages(root) {
  if (hasPackages(root)) return;
  requireOwnFolder(root);
  console.log('Installing the packages of the program (npm ci)...');
  if (process.platform !== 'linux') return install(root);
  const turn = await takeTurn(root);
  if (!hasPackages(root)) {
    await install(root);
    linkNode(root);
  }
  turn.end();
}

async function install(root) {
  if ((await runNpm(['ci'], { cwd: root })) && hasPackages(root)) return;
  fail(
    'The packages could not be installed. Check the network and the free space on the disk, and start again.',
  );
}

/**
 * Waits while another start installs the packages, as after a second click in the menu. Each would delete the other's
 * files. The turn ends with this process at the latest.
 */
async function takeTurn(root) {
  const script = 'exec 9< .; flock 9; echo; exec cat';
  const lock = spawn('sh', ['-c', script], { cwd: root, stdio: ['pipe', 'pipe', 'ignore'] });
  await once(lock.stdout, 'data');
  return lock.stdin;
}

/** After a "sudo npm" has left its files here, npm would only advise to use "sudo" again. */
function requireOwnFolder(root) {
  try {
    const folders = [root, join(root, 'node_modules')].filter((folder) => existsSync(folder));
    for (const folder of folders) accessSync(folder, constants.W_OK);
  } catch {
    fail(`Files in this folder belong to the administrator. This makes them yours:

  sudo chown -R ${userInfo().username} "${root}"

Then start again.`);
  }
}

/** npm runs all scripts with the Node at this link, however old the system's own is. Versions 8 and 9 leave it out. */
function linkNode(root) {
  const link = join(root, 'node_modules/.bin/node');
  if (!existsSync(link)) symlinkSync(`../node-linux-${process.arch}/bin/node`, link);
}

/**
 * Compares npm's record of the installed packages with the lock file. npm leaves out packages for other machines, but
 * also, silently, optional packages that it could not download.
 */
function hasPackages(root) {
  const readPackages = (file) => JSON.parse(readFileSync(join(root, file), 'utf8')).packages;
  try {
    const installed = readPackages('node_modules/.package-lock.json');
    return Object.entries(readPackages('package-lock.json')).every(
      ([path, { version, os = [process.platform], cpu = [process.arch], libc }]) =>
        path === '' ||
        installed[path]?.version === version ||
        !os.includes(process.platform) ||
        !cpu.includes(process.arch) ||
        libc !== undefined,
    );
  } catch {
    return false;
  }
}
