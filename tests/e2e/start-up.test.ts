import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { buildPageIfOlder } from '../../tools/build-page.ts';
import { startOwned, temporaryFolder } from '../owned-process.ts';
import { startVirtualDisplay } from '../virtual-display.ts';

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
  return startOwned(process.execPath, [join(import.meta.dirname, '../../main/main.ts')], environment);
}

/** What xdotool says about the windows on the display, line by line. */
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

test('another profile runs beside the first; a second start with the same one brings its window back and ends', async () => {
  const first = start('first');
  await vi.waitUntil(async () => (await countWindows()) === 1, { timeout: 50_000 });
  const firstWindow = await focusedWindow();
  const other = start('other');
  await vi.waitUntil(async () => (await countWindows()) === 2, { timeout: 50_000 });
  await expect.poll(focusedWindow, { timeout: 30_000 }).not.toEqual(firstWindow);

  expect(await start('first').ended).toEqual([0, null]);
  await expect.poll(focusedWindow, { timeout: 30_000 }).toEqual(firstWindow);

  first.kill('SIGTERM');
  expect(await first.ended).toEqual([0, null]);
  other.kill('SIGKILL');
  await vi.waitUntil(async () => (await countWindows()) === 0, { timeout: 50_000 });
});

test('without a screen the program says so and names the way to try it', async () => {
  const program = start('screenless', { DISPLAY: '', WAYLAND_DISPLAY: '' });
  expect(await program.ended).toEqual([1, null]);
  expect(program.errors()).toMatch(/^Velmora Mail: Нет графического экрана.*npm run sandbox\.$/m);
});
