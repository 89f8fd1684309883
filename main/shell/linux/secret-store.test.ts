import { afterAll, beforeAll, expect, test } from 'vitest';
import { type DesktopSession, startDesktopSession } from '../../../tests/desktop/desktop-session.ts';
import { testSecretStoreContract } from '../../../tests/desktop/secret-store-contract.ts';
import { createDesktopBus } from './desktop-bus.ts';
import { missingKeyring } from './missing-keyring.ts';
import { createSecretStore } from './secret-store.ts';

let desktop: DesktopSession;

beforeAll(async () => {
  desktop = await startDesktopSession({ keyring: false });
  Object.assign(process.env, desktop.env);
});
afterAll(() => desktop.close());

const unavailable = { code: 'ENCRYPTION_UNAVAILABLE', message: expect.stringContaining('связка ключей') };

test('nothing is encrypted without a keyring, and programs started together later share one key', async () => {
  const early = createSecretStore();
  expect(await early.available()).toBe(false);
  await expect(early.encrypt(Buffer.from('Пароль'))).rejects.toMatchObject(unavailable);
  const bus = createDesktopBus('session', desktop.env);
  expect(await missingKeyring(bus)).toContain('apt-get install gnome-keyring');

  await desktop.startKeyring();
  expect(await missingKeyring(bus)).toBeUndefined();
  bus.close();
  const starts = [early, createSecretStore(), createSecretStore()];
  const sealed = await Promise.all(
    starts.map((store, index) => store.encrypt(Buffer.from(`Пароль ${index}`))),
  );
  const later = createSecretStore();
  expect(await Promise.all(sealed.map(async (bytes) => `${await later.decrypt(bytes)}`))).toEqual([
    'Пароль 0',
    'Пароль 1',
    'Пароль 2',
  ]);
  expect(Buffer.concat(sealed).includes('Пароль')).toBe(false);
});

testSecretStoreContract(createSecretStore);

test('a running program can save while the keyring is locked, a new one waits', async () => {
  const running = createSecretStore();
  const before = await running.encrypt(Buffer.from('до'));
  await desktop.lockKeyring();
  expect(await running.decrypt(await running.encrypt(Buffer.from('после')))).toEqual(Buffer.from('после'));

  const started = createSecretStore();
  expect(await started.available()).toBe(false);
  await expect(started.decrypt(before)).rejects.toMatchObject(unavailable);
});
