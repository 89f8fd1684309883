// Prepares the machine for the script that npm runs next. Any Node from version 12 on may run this file before anything
// is installed, so it and what it imports at its beginning are plain JavaScript without packages and later syntax.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmdirSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { fail, runNpm } from './prepare/terminal.mjs';

const file = fileURLToPath(import.meta.url);
const root = dirname(dirname(file));
const script = process.argv[2];

refuseSudo();
if (isNewEnough()) prepare();
else if (process.platform === 'linux') prepareInNewerNode();
else
  fail(
    `Node 24 or later is needed, and this is ${process.versions.node}. You find it at https://nodejs.org.`,
  );

function refuseSudo() {
  const { uid } = statSync(root);
  // Some versions of npm run scripts as the owner of the folder, even after sudo.
  if (uid === 0 || Number(process.env.SUDO_UID) !== uid) return;
  fail(
    'Please start this without "sudo". It would leave files here that only the administrator can change, and the next start would fail. Where the administrator is needed, you are asked.',
  );
}

/**
 * On Linux, any Node will do that all packages accept according to "engines" in package.json, because the program's
 * own Node is one of the packages. npm silently leaves out a package that doesn't accept the running Node.
 */
function isNewEnough() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (process.platform !== 'linux') return major >= 24;
  return major === 20 ? minor >= 19 : major > 22 || (major === 22 && minor >= 12);
}

async function prepare() {
  const { installPrograms } = await import('./prepare/programs.mjs');
  await installPrograms(script);
  const { installPackages } = await import('./prepare/packages.mjs');
  await installPackages(root);
  if (script !== 'test') return;
  const { unpackCourier } = await import('./prepare/courier.mjs');
  unpackCourier(root);
}

/** Many systems offer only an old Node. The program's own is downloaded for the preparation, which installs it for good. */
async function prepareInNewerNode() {
  console.log(`Downloading a newer Node than ${process.versions.node}...`);
  const folder = mkdtempSync(join(tmpdir(), 'velmora-node-'));
  process.on('exit', () => rmdirSync(folder, { recursive: true, maxRetries: 5 }));
  const name = `node-linux-${process.arch}`;
  const version = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).optionalDependencies[name];
  if (!(await runNpm(['install', '--global', '--prefix', folder, `${name}@${version}`]))) {
    fail('It could not be downloaded. Check the network and start again.');
  }
  const env = { ...process.env, PATH: join(folder, 'bin') + delimiter + process.env.PATH };
  // Ctrl+C also reaches the preparation, which may have to tidy up before it ends.
  process.on('SIGINT', () => {});
  const { status } = spawnSync('node', [file, script], { stdio: 'inherit', env });
  // Without a status it was killed, or could not start.
  process.exitCode = status === 0 ? 0 : 1;
}
