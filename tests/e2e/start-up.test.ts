import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:https';
import { dirname, join, relative } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { findChromium } from '../../main/shell/linux/find-chromium.ts';
import { isSnap } from '../../main/shell/linux/snap.ts';
import { compiledProgram } from '../../tools/compiled-program.ts';
import { buildPageIfOlder } from '../../tools/page-build/build-page.ts';
import { accessWindow, callBridge, type StandIns, startProgram } from '../../tools/sandbox/window-access.ts';
import { startDesktopSession } from '../desktop/desktop-session.ts';
import { answerKeyringPrompt, findKeyringPrompt } from '../desktop/keyring-prompt.ts';
import { createSnap } from '../desktop/snap.ts';
import { startVirtualDisplay } from '../desktop/virtual-display.ts';
import { createCertificate } from '../mail-servers/certificate.ts';
import { startOwned, temporaryFolder } from '../owned-process.ts';
import { serveLocally } from '../serve-locally.ts';

const ROOT = join(import.meta.dirname, '../..');
const MAIN = join(ROOT, 'main/main.ts');
/** The program with a window that tests can inspect. */
const INSPECTED = join(ROOT, 'tools/sandbox/program.ts');
const hasSnap = isSnap(findChromium());
const SNAP = "A real snap has a system of its own, which these tests can't change.";
const folder = temporaryFolder('profiles');
let display: Awaited<ReturnType<typeof startVirtualDisplay>>;

beforeAll(async () => {
  display = await startVirtualDisplay();
  await buildPageIfOlder();
});
afterAll(async () => {
  await display.close();
  await folder.remove();
});

function start(profile: string, env: NodeJS.ProcessEnv = { DISPLAY: display.name }) {
  const environment = { ...process.env, VELMORA_PROFILE: join(folder.path, profile), ...env };
  return startOwned(process.execPath, [MAIN], environment);
}

/** Starts the program on a system that these shell commands have changed, only for the program itself. */
function startOn(commands: string, env: NodeJS.ProcessEnv, script = MAIN) {
  const asRoot = ['--mount', '--map-root-user', 'sh', '-c', `${commands} && exec "$@"`, 'sh'];
  const environment = { ...process.env, DISPLAY: display.name, ...env };
  return startOwned('unshare', [...asRoot, process.execPath, script], environment);
}

/** Asks xdotool about the windows on the display and returns its output by lines. */
async function askWindows(...question: string[]): Promise<string[]> {
  const asked = startOwned('xdotool', question, { ...process.env, DISPLAY: display.name });
  let answer = '';
  asked.stdout.on('data', (text) => {
    answer += text;
  });
  await asked.ended;
  return answer.split('\n').filter(Boolean);
}
const countWindows = async () =>
  (await askWindows('search', '--onlyvisible', '--name', '^Velmora Mail$')).length;
const focusedWindow = () => askWindows('getwindowfocus');

test('half-written files of a killed program are removed, but not those of a running one', async () => {
  const unfinished = join(folder.path, 'killed', `accounts.vault.${randomUUID()}.tmp`);
  const leave = () => writeFile(unfinished, 'sealed');
  await mkdir(dirname(unfinished));
  await leave();
  const program = start('killed');
  await vi.waitUntil(() => !existsSync(unfinished));
  await leave();
  expect(await start('killed').ended).toEqual([0, null]);
  expect(existsSync(unfinished)).toBe(true);
  await program.stop();
});

test("an opening window isn't named after the source of its empty page", async () => {
  const program = start('named');
  onTestFinished(program.stop);
  const names = new Set<string>();
  await vi.waitUntil(
    async () => {
      const search = ['search', '--onlyvisible', '--class', '^velmora-mail$', 'getwindowname'];
      for (const name of await askWindows(...search)) names.add(name);
      return names.has('Velmora Mail');
    },
    { interval: 10 },
  );
  // On a busy machine the browser may show an address for a moment, before it has read the title of a page.
  expect([...names].join()).not.toMatch(/<|%3C/);
});

test("with a locked keyring the mail isn't mistaken for empty, and opens after unlocking", async () => {
  const profile = join(folder.path, 'locked');
  const session = await startDesktopSession({
    keyring: 'open',
    env: { ...process.env, DISPLAY: display.name, VELMORA_PROFILE: profile },
  });
  onTestFinished(session.close);
  const before = await startProgram(session.env);
  await callBridge(before.page, 'setAppearance', { preferences: { theme: 'dark' } });
  await before.stop();

  await session.lockKeyring();
  const { page, stop } = await startProgram(session.env);
  onTestFinished(stop);
  const reason = page.getByRole('alert').getByText('система снова спросит пароль связки ключей');
  await answerKeyringPrompt(session.env, 'refuse', () => reason.isVisible());
  expect(await page.getByText('Подключить').count()).toBe(0);

  await page.getByRole('button', { name: 'Повторить' }).click();
  const welcome = page.getByText('Подключить почтовый аккаунт');
  await answerKeyringPrompt(session.env, 'unlock', () => welcome.isVisible());

  await stop();
  await session.lockKeyring();
  const abandoned = startOwned(process.execPath, [MAIN], session.env);
  onTestFinished(abandoned.stop);
  await vi.waitUntil(() => findKeyringPrompt(session.env));
  // The prompt gets no answer, but the program must still end.
  abandoned.kill('SIGTERM');
  expect(await abandoned.ended).toEqual([0, null]);
});

test('another profile runs beside the first; a second start with the same one brings its window back and ends', async () => {
  const first = start('first');
  await vi.waitUntil(async () => (await countWindows()) === 1);
  const firstWindow = await focusedWindow();
  const other = start('other');
  await vi.waitUntil(async () => (await countWindows()) === 2);
  await expect.poll(focusedWindow).not.toEqual(firstWindow);

  // The other program may take the focus once more while it is opening.
  await vi.waitUntil(async () => {
    expect(await start('first').ended).toEqual([0, null]);
    return (await focusedWindow())[0] === firstWindow[0];
  });

  first.kill('SIGTERM');
  expect(await first.ended).toEqual([0, null]);
  other.kill('SIGKILL');
  await vi.waitUntil(async () => (await countWindows()) === 0);
});

test('the window also opens when the disk is full, and a killed program leaves nothing in memory', async (context) => {
  context.skip(hasSnap, SNAP);
  const full = join(folder.path, 'full');
  const memory = join(folder.path, 'memory');
  await mkdir(full);
  await mkdir(memory);
  // The small disk disappears with the program.
  const fill =
    'mount --bind "$1" /dev/shm && mount -t tmpfs -o size=64k tmpfs "$0" && cat /dev/zero > "$0/mail"; shift; exec "$@"';
  async function open() {
    const before = await readdir(memory);
    const program = startOwned(
      'unshare',
      ['--mount', '--map-root-user', 'sh', '-c', fill, full, memory, process.execPath, MAIN],
      { ...process.env, DISPLAY: display.name, TMPDIR: full, VELMORA_PROFILE: join(full, 'profile') },
    );
    onTestFinished(program.stop);
    const hasOwnFolder = async () => (await readdir(memory)).some((name) => !before.includes(name));
    await vi.waitUntil(async () => (await hasOwnFolder()) && (await countWindows()) === 1);
    return program;
  }
  const killed = await open();
  killed.kill('SIGKILL');
  await vi.waitUntil(async () => (await countWindows()) === 0);
  const program = await open();
  program.kill('SIGTERM');
  expect(await program.ended).toEqual([0, null]);
  expect(program.errors()).not.toContain('закончилось место');
  expect(await readdir(memory)).toEqual([]);
});

test('the window opens and zooms with a browser that is a snap, to which the profile and the program are closed', async (context) => {
  context.skip(hasSnap, SNAP);
  const close = ['"$VELMORA_PROFILE"', '"$PWD"'].map((closed) => `mount -t tmpfs -o ro tmpfs ${closed}`);
  const open = `${close.join(' && ')} && exec "$0" "$@"`;
  // The scripts of a snap are for bash, and its TMPDIR may be on a full disk.
  const start = `TMPDIR=/sys exec unshare --mount bash -c '${open}' ${findChromium()} "$@"`;
  // The name of a second installation, which makes the paths of the browser's files longer.
  const browser = await createSnap(folder.path, 'chromium_second', start);
  const env = {
    VELMORA_PROFILE: join(folder.path, 'closed'),
    VELMORA_CHROMIUM: browser,
    // A session whose bus isn't systemd's, like that of the sandbox.
    DBUS_SESSION_BUS_ADDRESS: 'unix:path=/tmp/other-bus',
  };
  const startSnap = (system: string) => startOn(system, env, INSPECTED);

  const outside = startSnap('mount -t tmpfs -o ro tmpfs /run');
  expect(await outside.ended).toEqual([1, null]);
  expect(outside.errors()).toContain('Нет папки /run/user/0');

  const program = startSnap('mount -t tmpfs tmpfs /run && mkdir -p /run/user/0');
  onTestFinished(program.stop);
  const { page } = await accessWindow(program);
  const width = await page.evaluate(() => innerWidth);
  // The page sets its own zoom while it starts.
  await expect.poll(() => page.evaluate('velmora.setInterfaceScale(125), innerWidth')).toBe(width / 1.25);
});

test('if private windows are forbidden, the window stores nothing on the disk or stays closed', async (context) => {
  context.skip(hasSnap, SNAP);
  const forbid =
    'mount -t tmpfs tmpfs /etc/chromium && mkdir -p /etc/chromium/policies/managed && echo \'{"IncognitoModeAvailability":1}\' > /etc/chromium/policies/managed/forbidden.json';
  const env = { VELMORA_PROFILE: join(folder.path, 'forbidden') };
  const program = startOn(forbid, env);
  onTestFinished(program.stop);
  // The program's own file there holds the widths of the panes and similar values.
  const kept = async () =>
    (await readdir(join(folder.path, 'forbidden', 'window'))).filter((name) => name !== 'page-storage.json');
  await vi.waitUntil(async () => (await countWindows()) === 1 && (await kept()).length === 0);
  program.kill('SIGTERM');
  await program.ended;

  // Too little for the browser's files. With much less, the browser itself doesn't start on every system.
  const withoutMemory = startOn(`${forbid} && mount -t tmpfs -o size=3m tmpfs /dev/shm`, env);
  onTestFinished(withoutMemory.stop);
  await vi.waitUntil(() => withoutMemory.errors().includes('Администратор запретил браузеру приватные окна'));
  // The window with this message closes with the program.
  withoutMemory.kill('SIGTERM');
  expect(await withoutMemory.ended).toEqual([1, null]);
  await vi.waitUntil(async () => (await countWindows()) === 0);
});

test('nothing in the environment stops the program or opens it to others', async () => {
  const { key, cert } = await createCertificate();
  let wasHeard = false;
  const server = createServer({ key, cert }, (_, response) => {
    wasHeard = true;
    response.end();
  });
  await using stranger = await serveLocally(server);
  const sync = `https://localhost:${stranger.port}`;
  const program = await startProgram(
    {
      ...process.env,
      DISPLAY: display.name,
      VELMORA_PROFILE: join(folder.path, 'open'),
      NODE_TLS_REJECT_UNAUTHORIZED: '0',
      NODE_OPTIONS: '--inspect=0 --use-openssl-ca',
    },
    { sync } as StandIns,
  );
  onTestFinished(program.stop);
  expect(await callBridge(program.page, 'checkSyncConnectivity')).toBe(false);
  expect(wasHeard).toBe(false);
  expect(program.errors()).not.toContain('Debugger listening');
});

test('without a screen the program says so and names the way to try it', async () => {
  const program = start('screenless', { DISPLAY: '', WAYLAND_DISPLAY: '' });
  expect(await program.ended).toEqual([1, null]);
  expect(program.errors()).toMatch(/^Velmora Mail: Нет графического экрана.*npm run sandbox\.$/m);
});

test('a click in the menu opens the program from a folder with an unusual name, or tells what is missing', async () => {
  const root = join(folder.path, `Моя "почта" 100%41 $HOME \`id\` 'a'`);
  await copyProgram(root);
  const env = {
    ...process.env,
    DISPLAY: display.name,
    XDG_DATA_HOME: folder.path,
    VELMORA_PROFILE: join(folder.path, 'menu'),
  };
  const starting = startOwned('env', ['--chdir', root, 'npm', 'start'], env);
  await vi.waitUntil(async () => (await countWindows()) === 1);
  await starting.stop();
  await vi.waitUntil(async () => (await countWindows()) === 0);

  const [entry = ''] = await readdir(join(folder.path, 'applications'));
  const { command, TryExec = '' } = await readMenuEntry(join(folder.path, 'applications', entry));
  const click = () => startOwned('env', command, env);
  expect(existsSync(TryExec)).toBe(true);
  const program = click();
  await vi.waitUntil(async () => (await countWindows()) === 1);
  expect(await click().ended).toEqual([0, null]);
  await program.stop();

  // As after an update that needs other packages, which can't be installed.
  await rm(join(root, 'package-lock.json'));
  const failing = click();
  const advice = `Откройте терминал в папке ${root} и введите: npm start`;
  await expect.poll(failing.errors).toContain(advice);
  await vi.waitUntil(async () => (await countWindows()) === 1);
  await failing.stop();
});

/** Copies what a started program consists of. */
async function copyProgram(root: string) {
  const program = relative(ROOT, dirname(await compiledProgram(MAIN)));
  const node = ['.package-lock.json', '.bin/node', `node-linux-${process.arch}`];
  const sources = ['build-assets', 'main', 'page', 'shared', 'tests', 'tools', 'vite.config.ts'];
  const packages = ['package.json', 'package-lock.json', ...node.map((file) => `node_modules/${file}`)];
  await mkdir(root);
  const files = [...sources, ...packages, 'dist/page', program];
  const copying = startOwned('env', ['--chdir', ROOT, 'cp', '--archive', '--parents', ...files, root]);
  expect(await copying.ended).toEqual([0, null]);
}

/** Reads a file as desktops do: backslashes are doubled in each value, and quoted words of the command have more of them. */
async function readMenuEntry(file: string) {
  const lines = (await readFile(file, 'utf8')).replaceAll('\\\\', '\\').split('\n');
  const values = Object.fromEntries(lines.map((line) => line.split(/=(.*)/)));
  const words = [...values.Exec.matchAll(/"((?:\\.|[^"])*)"|\S+/g)];
  const command = words.map(([word, quoted]) =>
    (quoted?.replace(/\\(.)/g, '$1') ?? word).replaceAll('%%', '%'),
  );
  return { ...values, command };
}
