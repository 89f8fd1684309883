import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../tests/owned-process.ts';
import { lockInstance } from './instance-lock.ts';

const folder = temporaryFolder('lock');
afterAll(folder.remove);

test('a directory has one holder, who learns of every other start', async () => {
  const directory = join(folder.path, 'profile');
  const reveal = vi.fn();
  const first = await lockInstance(directory, reveal);
  expect(first).toBeDefined();
  expect(await lockInstance(directory, vi.fn())).toBeUndefined();
  await symlink(directory, join(folder.path, 'link'));
  expect(await lockInstance(join(folder.path, 'link'), vi.fn())).toBeUndefined();
  expect(reveal).toHaveBeenCalledTimes(2);

  const beside = await lockInstance(join(folder.path, 'other'), vi.fn());
  expect(beside).toBeDefined();
  beside?.close();
  first?.close();
  const next = await lockInstance(directory, vi.fn());
  expect(next).toBeDefined();
  next?.close();
});

test('a killed holder does not block the next start', async () => {
  const directory = join(folder.path, 'killed');
  await mkdir(directory);
  const module = join(import.meta.dirname, 'instance-lock.ts');
  const script = `const { lockInstance } = await import(${JSON.stringify(module)});
    (await lockInstance(${JSON.stringify(directory)}, () => {})).ref();
    console.log('locked');`;
  const holder = spawn(process.execPath, ['--input-type=module', '--eval', script]);
  await once(holder.stdout, 'data');
  expect(await lockInstance(directory, vi.fn())).toBeUndefined();
  holder.kill('SIGKILL');
  const lock = await lockInstance(directory, vi.fn());
  expect(lock).toBeDefined();
  lock?.close();
});
