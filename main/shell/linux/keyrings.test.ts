import { randomUUID } from 'node:crypto';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { createClient } from 'dbus-native';
import { expect, onTestFinished, test } from 'vitest';
import { startDesktopSession } from '../../../tests/desktop/desktop-session.ts';
import { createDesktopBus } from './desktop-bus.ts';
import { findKeyrings } from './keyrings.ts';
import { missingKeyring } from './missing-keyring.ts';
import { createSecretStore } from './secret-store.ts';

/** The session ends with the test. */
async function startSession(keyring: 'none' | 'wallet') {
  const desktop = await startDesktopSession({ keyring });
  const bus = createDesktopBus('session', desktop.env);
  onTestFinished(async () => {
    bus.close();
    await desktop.close();
  });
  return { desktop, bus };
}

test('KWallet is started, and its key is still found when GNOME Keyring serves the session instead', async () => {
  const { desktop, bus } = await startSession('wallet');
  const start = () => createSecretStore(bus);
  const keyOf = (sealed: Buffer) => sealed.toString('latin1', 1, 37);
  const sealed = await start().encrypt(Buffer.from('Пароль'));
  expect(String(await start().decrypt(sealed))).toBe('Пароль');
  expect(await missingKeyring(bus)).toBeUndefined();

  await desktop.endWallet();
  await desktop.startKeyring(true);
  // An entry without its value, as KWallet leaves it when the session ends too early.
  const { value: keyring } = await findKeyrings(bus).next();
  await keyring?.write(keyOf(sealed), '');
  const store = start();
  expect(keyOf(await store.encrypt(Buffer.from('Ещё')))).toBe(keyOf(sealed));
  expect(String(await store.decrypt(sealed))).toBe('Пароль');

  // By now GNOME Keyring has a copy.
  await desktop.endWallet();
  await rm(desktop.walletFile);
  expect(String(await start().decrypt(sealed))).toBe('Пароль');
});

test('a KWallet that is switched off keeps nobody from using GNOME Keyring', async () => {
  const { desktop, bus } = await startSession('wallet');
  await writeFile(desktop.walletFile, 'off');
  expect(await missingKeyring(bus)).toMatch(/apt-get install gnome-keyring.*включите KWallet/);
  await desktop.startKeyring(true);
  expect(await createSecretStore(bus).available()).toBe(true);
});

test('a key that only a switched-off KWallet has does not count as lost', async () => {
  const { desktop, bus } = await startSession('wallet');
  const sealed = await createSecretStore(bus).encrypt(Buffer.from('Пароль'));
  await desktop.endWallet();
  const wallet = await readFile(desktop.walletFile);
  await writeFile(desktop.walletFile, 'off');
  await desktop.startKeyring(true);
  await expect(createSecretStore(bus).decrypt(sealed)).rejects.toMatchObject({
    code: 'ENCRYPTION_UNAVAILABLE',
    message: expect.stringContaining('KWallet'),
  });
  await writeFile(desktop.walletFile, wallet);
  expect(String(await createSecretStore(bus).decrypt(sealed))).toBe('Пароль');
});

test('a lost key counts as lost beside a KWallet that is too old to keep keys', async () => {
  const { desktop, bus } = await startSession('none');
  const wallet = createClient({ busAddress: desktop.env.DBUS_SESSION_BUS_ADDRESS });
  onTestFinished(() => wallet.close());
  await wallet.requestName('org.kde.kwalletd5', 0);
  await desktop.startKeyring(true);
  const store = createSecretStore(bus);
  const sealed = await store.encrypt(Buffer.from('Пароль'));
  sealed.write(randomUUID(), 1);
  await expect(store.decrypt(sealed)).rejects.toMatchObject({ code: 'CONTENT_UNREADABLE' });
});
