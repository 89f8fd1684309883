import { afterAll, beforeAll, expect, test } from 'vitest';
import { startDesktop } from '../../../tests/electron-double/start-desktop.ts';
import { testSecretStoreContract } from '../../../tests/secret-store-contract.ts';
import type { SecretStore } from '../desktop-shell.ts';

let desktop: Awaited<ReturnType<typeof startDesktop>>;
let createSecretStore: () => SecretStore;
beforeAll(async () => {
  desktop = await startDesktop('linux');
  desktop.becomeReady();
  ({ createSecretStore } = await import('./secret-store.ts'));
});
afterAll(() => desktop.close());

testSecretStoreContract(() => createSecretStore());

test('without a keyring nothing is sealed, and what was sealed waits for it', async () => {
  const { keyring } = desktop.desktop;
  const sealed = await createSecretStore().encrypt(Buffer.from('Пароль'));
  const store = createSecretStore();
  const unavailable = { code: 'ENCRYPTION_UNAVAILABLE', message: expect.stringContaining('связка ключей') };
  keyring.isAvailable = false;
  expect(await store.available()).toBe(false);
  await expect(store.encrypt(Buffer.from('Пароль'))).rejects.toMatchObject(unavailable);
  await expect(store.decrypt(sealed)).rejects.toMatchObject(unavailable);
  keyring.isAvailable = true;
  expect(String(await store.decrypt(sealed))).toBe('Пароль');
  keyring.backend = 'basic_text';
  expect(await store.backend()).toBe('basic_text');
});
