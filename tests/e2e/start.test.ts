import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startProgram } from '../../tools/sandbox/window-access.ts';
import { type OpenProgram, openProgram } from './harness.ts';

const ROOT = join(import.meta.dirname, '../..');
const run = promisify(execFile);
let app: OpenProgram;

beforeAll(async () => {
  app = await openProgram();
});
afterAll(() => app.close());

test('the window opens and getState answers the snapshot', async () => {
  expect(await app.call('getState')).toMatchObject({ drafts: [], sync: { connected: false } });
});

test('another profile runs beside it; a second start with the same one brings the first window back', async () => {
  const focusedWindow = async () => (await run('xdotool', ['getwindowfocus'], { env: app.env })).stdout;
  const first = await focusedWindow();
  const beside = await startProgram({ ...app.env, VELMORA_PROFILE: `${app.profile}-2` });
  expect(await focusedWindow()).not.toBe(first);

  await run(process.execPath, [join(ROOT, 'main/main.ts')], { env: app.env });
  await expect.poll(focusedWindow).toBe(first);
  await beside.stop();
});

test('the sandbox command says in one line where everything is, and leaves nothing behind', async () => {
  const command = ['tools/sandbox/sandbox-command.ts', '--json', '--no-account', '--messages', '3'];
  const sandbox = spawn(process.execPath, command, { cwd: ROOT, stdio: ['ignore', 'pipe', 'inherit'] });
  const [line] = await once(createInterface({ input: sandbox.stdout }), 'line');
  const { browser, profile, mail } = JSON.parse(line);
  expect(browser).toMatch(/^ws:\/\/127\.0\.0\.1:\d+\//);
  expect(mail).toMatchObject({ host: 'localhost', smtpSecure: true, accounts: [{}, {}] });
  expect(existsSync(profile)).toBe(true);

  sandbox.kill('SIGTERM');
  await once(sandbox, 'exit');
  expect(existsSync(profile)).toBe(false);
  const { stdout } = await run('ps', ['-eo', 'args']);
  expect(stdout).not.toContain(profile);
});
