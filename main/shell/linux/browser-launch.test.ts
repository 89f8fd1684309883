import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../tests/owned-process.ts';
import { launchBrowser } from './browser-launch.ts';

test('a browser that never answers after its start is ended, and an error is shown', async () => {
  const folder = temporaryFolder('browser');
  const chromium = join(folder.path, 'chromium');
  await writeFile(chromium, '#!/bin/sh\necho $$ > "$0.pid"\nexec sleep 60\n', { mode: 0o755 });
  const options = {
    env: { ...process.env, DISPLAY: ':0', VELMORA_CHROMIUM: chromium },
    address: 'about:blank',
    size: { width: 100, height: 100 },
    directory: join(folder.path, 'window'),
  };
  await expect(launchBrowser(options, 500)).rejects.toThrow('Не удалось открыть окно браузера.');
  const pid = Number(await readFile(`${chromium}.pid`, 'utf8'));
  await expect.poll(() => isRunning(pid)).toBe(false);
  await folder.remove();
});

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
