import { spawnSync } from 'node:child_process';
import {
  chownSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startOwned, temporaryFolder } from '../../tests/owned-process.ts';

function createFolder() {
  const folder = temporaryFolder('prepare');
  onTestFinished(folder.remove);
  return folder.path;
}

function addProgram(folder: string, name: string, script: string) {
  writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
}

/** Returns what it tells before it refuses to go on. */
function refusal(project: string, command: readonly string[], env: Record<string, string>) {
  const prepare = [process.execPath, join(project, 'tools/prepare.mjs'), 'start'];
  const [program = '', ...args] = [...command, ...prepare];
  const { status, stderr } = spawnSync(program, args, { encoding: 'utf8', env });
  expect(status).toBe(1);
  return stderr;
}

test('a start with sudo is refused before it leaves files of the administrator', () => {
  const project = createFolder();
  cpSync('tools', join(project, 'tools'), { recursive: true });
  if (process.getuid?.() === 0) chownSync(project, 1000, 1000);
  const SUDO_UID = `${statSync(project).uid}`;
  expect(refusal(project, [], { SUDO_UID })).toContain('without "sudo"');
});

test.skipIf(existsSync('/snap/bin/chromium')).each([
  // Ubuntu's package of the browser holds only a script that starts the snap, which it downloads when it is installed.
  { outcome: 'apt installs only its script', apt: 'exit 0', installed: 'exec /snap/bin/chromium "$@"' },
  { outcome: 'apt fails', apt: 'exit 100', installed: undefined },
])(
  'if the snap with the browser could not be downloaded, and $outcome, the next step is told',
  ({ apt, installed }) => {
    const programs = join(createFolder(), 'bin');
    mkdirSync(programs);
    for (const name of ['dpkg', 'apt-get', 'snap']) addProgram(programs, name, apt);
    if (installed) addProgram(programs, 'chromium-browser', installed);
    symlinkSync('/bin/sh', join(programs, 'sh'));
    const asRoot = ['/usr/bin/unshare', '--map-root-user'];
    expect(refusal('.', asRoot, { PATH: programs })).toContain('sudo snap install chromium');
  },
);

test('of two starts at once, only one installs the packages', async () => {
  const root = createFolder();
  const packages = JSON.stringify({ packages: { 'node_modules/new': { version: '1.0.0' } } });
  writeFileSync(join(root, 'package-lock.json'), packages);
  addProgram(
    root,
    'npm',
    'echo >> installations; sleep 1; mkdir -p node_modules/.bin; cp package-lock.json node_modules/.package-lock.json',
  );
  const script = `import('${import.meta.dirname}/packages.mjs').then((packages) => packages.installPackages('${root}'))`;
  const command = [`PATH=${root}:${process.env.PATH}`, process.execPath, '--eval', script];
  const start = () => startOwned('env', command).ended;
  expect(await Promise.all([start(), start()])).toEqual([
    [0, null],
    [0, null],
  ]);
  expect(readFileSync(join(root, 'installations'), 'utf8')).toBe('\n');
});

test('the second mail server gets its libraries on a system in another language', () => {
  const root = createFolder();
  const programs = join(root, 'bin');
  mkdirSync(programs);
  mkdirSync(join(root, 'node_modules'));
  // Like all programs, apt speaks the language of its environment.
  addProgram(
    programs,
    'apt-cache',
    'case $LC_ALL in C) echo "  Depends: libgdbm6";; *) echo "  Зависит: libgdbm6"; esac',
  );
  addProgram(programs, 'apt-get', `echo "$@" > ${root}/asked; touch package`);
  addProgram(programs, 'dpkg-deb', 'mkdir unpacked');
  const script = `import('${import.meta.dirname}/courier.mjs').then((courier) => courier.unpackCourier('${root}'))`;
  const env = { PATH: `${programs}:${process.env.PATH}`, LANG: 'ru_RU.UTF-8' };
  spawnSync(process.execPath, ['--eval', script], { env });
  expect(readFileSync(join(root, 'asked'), 'utf8')).toContain(
    'download courier-imap courier-authlib libgdbm6',
  );
});
