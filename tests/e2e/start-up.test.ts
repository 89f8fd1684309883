import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { buildPageIfOlder } from '../../tools/build-page.ts';
import { startOwned, temporaryFolder } from '../mail-servers/owned-process.ts';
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

async function countWindows(): Promise<number> {
  const search = startOwned('xdotool', ['search', '--onlyvisible', '--name', '^Velmora Mail$'], {
    ...process.env,
    DISPLAY: display.name,
  });
  let found = '';
  search.stdout.on('data', (text) => {
    found += text;
  });
  await search.ended;
  return found.split('\n').filter(Boolean).length;
}

test('a second start with the same profile ends, one with another profile runs beside the first', async () => {
  const first = start('first');
  await vi.waitUntil(async () => (await countWindows()) === 1, { timeout: 30_000 });
  expect(await start('first').ended).toEqual([0, null]);
  expect(first.isRunning()).toBe(true);
  const other = start('other');
  await vi.waitUntil(async () => (await countWindows()) === 2, { timeout: 30_000 });

  first.kill('SIGTERM');
  expect(await first.ended).toEqual([0, null]);
  other.kill('SIGKILL');
  await vi.waitUntil(async () => (await countWindows()) === 0, { timeout: 10_000 });
});

test('without a screen the program says so and names the way to try it', async () => {
  const program = start('screenless', { DISPLAY: '', WAYLAND_DISPLAY: '' });
  expect(await program.ended).toEqual([1, null]);
  expect(program.errors()).toMatch(/^Velmora Mail: Нет графического экрана.*npm run sandbox\.$/m);
});
