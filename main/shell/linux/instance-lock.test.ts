import { once } from 'node:events';
import { mkdir, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { startOwned, temporaryFolder } from '../../../tests/owned-process.ts';
import { lockInstance } from './instance-lock.ts';

const folder = temporaryFolder('lock');
afterAll(folder.remove);

test('a profile directory is locked by one program, which is notified about other starts', async () => {
  const directory = join(folder.path, 'a profile with a long path'.repeat(5));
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

test('a lock held in another container is respected, and that of a killed program is not', async () => {
  const directory = join(folder.path, 'killed');
  await mkdir(directory);
  const module = join(import.meta.dirname, 'instance-lock.ts');
  const script = `const { lockInstance } = await import(${JSON.stringify(module)});
    await lockInstance(${JSON.stringify(directory)}, () => {});
    console.log('locked');
    setInterval(() => {}, 1000);`;
  // A separate network makes this process look like one in another container.
  const inContainer = ['--user', '--map-root-user', '--net', process.execPath];
  const holder = startOwned('unshare', [...inContainer, '--input-type=module', '--eval', script]);
  await Promise.race([once(holder.stdout, 'data'), holder.ended]);
  expect(await lockInstance(directory, vi.fn()), holder.errors()).toBeUndefined();
  holder.kill('SIGKILL');
  const lock = await lockInstance(directory, vi.fn());
  expect(lock).toBeDefined();
  lock?.close();
});

test('a write-protected directory is reported by name', async () => {
  const directory = join(folder.path, 'loop');
  await symlink('loop', directory);
  await expect(lockInstance(directory, vi.fn())).rejects.toThrow(
    `Папка профиля недоступна для записи: ${directory}.`,
  );
});
