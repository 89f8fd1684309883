/*
 * Tests the secret store through a whole shell on an Electron double, whose keyring can refuse its
 * key or act as a reinstalled Windows. Several tests start the program repeatedly on one profile
 * directory, so that the files left there carry over: the sealed vault, `Local State` and the kept
 * copy in `system-key.json`. The variable `desktop` holds the latest start, so a test closes each
 * earlier one itself before the next.
 */
import { readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { testSecretStoreContract } from '../../../tests/desktop/secret-store-contract.ts';
import { startDesktop } from '../../../tests/electron-double/start-desktop.ts';
import { temporaryFolder } from '../../../tests/owned-process.ts';
import type { SecretStore } from '../desktop-shell.ts';
import { WRITTEN_AFTER_MS } from './kept-system-key.ts';

type Desktop = Awaited<ReturnType<typeof startDesktop>>;
let desktop: Desktop;
// Closes only the latest start. Real timers come back first, in case `usedProfile` failed while
// they were faked.
afterEach(async () => {
  vi.useRealTimers();
  await desktop.close();
});

async function start(platform: 'win32' | 'darwin', { profile = '', givesKey = true, windows = 'old' } = {}) {
  desktop = await startDesktop(platform, { earlierProfile: profile || undefined });
  Object.assign(desktop.desktop.keyring, { givesKey, windows });
  const isHeld = desktop.shell.lockInstance(desktop.profile, () => {});
  // `lockInstance` waits for Electron to be ready, so awaiting `isHeld` before `becomeReady` would
  // never end. On Windows, `profileChosen` resolves after the kept key has been restored, and only
  // then may the browser start.
  await desktop.shell.profileChosen;
  desktop.becomeReady();
  await isHeld;
  return desktop.shell.secrets;
}

const refused = {
  code: 'ENCRYPTION_UNAVAILABLE',
  message: expect.stringContaining('Запустите программу заново'),
};

describe('the contract', () => {
  let createSecretStore: () => SecretStore;
  beforeEach(async () => {
    await start('darwin');
    ({ createSecretStore } = await import('./secret-store.ts'));
  });
  testSecretStoreContract(() => createSecretStore());
});

test('if a Mac user denies access to the key, the program explains it and offers a restart', async () => {
  const secrets = await start('darwin', { givesKey: false });
  await expect(secrets.encrypt(Buffer.from('Пароль'))).rejects.toMatchObject(refused);
  const foreign = Buffer.concat([Buffer.from([1, 0, 40]), Buffer.alloc(100)]);
  await expect(secrets.decrypt(foreign)).rejects.toMatchObject(refused);
  // Two calls were refused, but `isOffered` in `new-start.ts` lets only the first one ask.
  expect(desktop.desktop.questions).toHaveLength(1);
  expect(desktop.desktop.isStartedAnew).toBe(true);
});

/** Creates the profile of a program that ran long enough to copy the system's key. */
async function usedProfile() {
  const { path: profile } = temporaryFolder('system-key');
  // Only these two are faked, so that file access still runs normally while the 20 seconds are
  // skipped.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const secrets = await start('win32', { profile });
  const sealed = await secrets.encrypt(Buffer.from('Пароль'));
  await writeFile(join(profile, 'accounts.vault'), sealed);
  await vi.advanceTimersByTimeAsync(WRITTEN_AFTER_MS);
  vi.useRealTimers();
  // The copy is written with real file access, so it may appear a little later. Until then the
  // failed read counts as '' and the poll goes on.
  await expect.poll(() => readFile(join(profile, 'system-key.json')).catch(() => '')).not.toBe('');
  await desktop.close();
  return { profile, sealed };
}

test('data encrypted on Windows can be read again after a start without access to the key', async () => {
  const { profile, sealed } = await usedProfile();
  const locked = await start('win32', { profile, givesKey: false });
  await expect(locked.encrypt(Buffer.from('Новое'))).rejects.toMatchObject(refused);
  await expect(locked.decrypt(sealed)).rejects.toMatchObject(refused);
  await desktop.close();

  expect(String(await (await start('win32', { profile })).decrypt(sealed))).toBe('Пароль');
  await desktop.close();
  // Cut-off JSON reads as an empty record, so `restore` writes a new `Local State` holding just
  // the `encrypted_key` from `system-key.json`.
  await writeFile(join(profile, 'Local State'), '{"os_cr');
  expect(String(await (await start('win32', { profile })).decrypt(sealed))).toBe('Пароль');
});

test('after a reinstallation of Windows, a new profile can be started as the message describes', async () => {
  const { profile, sealed } = await usedProfile();
  const vault = join(profile, 'accounts.vault');
  // The second round shows that the first left the kept copy in place: the program still reports
  // the lost key and doesn't quietly adopt a new one.
  for (const _ of ['first start', 'second start']) {
    const secrets = await start('win32', { profile, windows: 'new' });
    const message = expect.stringContaining(`переименуйте файл ${vault}`);
    await expect(secrets.encrypt(Buffer.from('Новое'))).rejects.toMatchObject({ message });
    expect(desktop.desktop.questions).toMatchObject([{ detail: message }]);
    await desktop.close();
  }
  // With the vault gone, the next start moves `system-key.json` to `system-key.json.former` and
  // leaves the browser's own key in use.
  await rename(vault, `${vault}.old`);
  const secrets = await start('win32', { profile, windows: 'new' });
  // The old data stays unreadable, but the failure now concerns the content, because a key is
  // available again.
  await expect(secrets.decrypt(sealed)).rejects.toMatchObject({ code: 'CONTENT_UNREADABLE' });
  const anew = await secrets.encrypt(Buffer.from('Новое'));
  await writeFile(vault, anew);
  await desktop.close();
  expect(String(await (await start('win32', { profile, windows: 'new' })).decrypt(anew))).toBe('Новое');
});

test('the key of a briefly used Windows profile is saved when the profile is next opened', async () => {
  const { path: profile } = temporaryFolder('system-key');
  const sealed = await (await start('win32', { profile })).encrypt(Buffer.from('Пароль'));
  await desktop.close();
  // The first start closed without waiting for `WRITTEN_AFTER_MS`, so the copy has to come from
  // this second one.
  await (await start('win32', { profile })).decrypt(sealed);
  await expect.poll(() => readFile(join(profile, 'system-key.json')).catch(() => '')).not.toBe('');
});
