import { afterAll, beforeAll, expect, test } from 'vitest';
import { type DesktopSession, startDesktopSession } from '../../../tests/desktop/desktop-session.ts';
import { answerKeyringPrompt } from '../../../tests/desktop/keyring-prompt.ts';
import { testSecretStoreContract } from '../../../tests/desktop/secret-store-contract.ts';
import { startVirtualDisplay } from '../../../tests/desktop/virtual-display.ts';
import { createDesktopBus, type DesktopBus } from './desktop-bus.ts';
import { missingKeyring } from './missing-keyring.ts';
import { createSecretStore } from './secret-store.ts';

let display: Awaited<ReturnType<typeof startVirtualDisplay>>;
let desktop: DesktopSession;
let bus: DesktopBus;

beforeAll(async () => {
  display = await startVirtualDisplay();
  desktop = await startDesktopSession({
    keyring: 'none',
    env: { ...process.env, DISPLAY: display.name, WAYLAND_DISPLAY: '' },
  });
  bus = createDesktopBus('session', desktop.env);
});
afterAll(async () => {
  bus.close();
  await desktop.close();
  await display.close();
});

const start = () => createSecretStore(bus);
const unavailable = { code: 'ENCRYPTION_UNAVAILABLE', message: expect.stringContaining('связка ключей') };

test('nothing is encrypted without a keyring; the user is asked to create one, and the program goes on by itself', async () => {
  const early = start();
  expect(await early.available()).toBe(false);
  await expect(early.encrypt(Buffer.from('Пароль'))).rejects.toMatchObject(unavailable);
  expect(await missingKeyring(bus)).toContain('apt-get install gnome-keyring');

  await desktop.startKeyring();
  expect(await missingKeyring(bus)).toBeUndefined();
  expect(await answered('refuse', early.available())).toBe(false);
  expect(await answered('choose', early.available())).toBe(true);
});

async function answered<Value>(answer: 'refuse' | 'choose', asking: Promise<Value>): Promise<Value> {
  let isDone = false;
  const done = () => {
    isDone = true;
  };
  asking.then(done, done);
  await answerKeyringPrompt(desktop.env, answer, () => isDone);
  return asking;
}

test('programs started together share one key', async () => {
  const starts = [start(), start(), start()];
  const sealed = await Promise.all(
    starts.map((store, index) => store.encrypt(Buffer.from(`Пароль ${index}`))),
  );
  const later = start();
  expect(await Promise.all(sealed.map(async (bytes) => `${await later.decrypt(bytes)}`))).toEqual([
    'Пароль 0',
    'Пароль 1',
    'Пароль 2',
  ]);
});

testSecretStoreContract(start);

test('a running program can save while the keyring is locked, a new one waits', async () => {
  const running = start();
  const before = await running.encrypt(Buffer.from('до'));
  await desktop.lockKeyring();
  expect(await running.decrypt(await running.encrypt(Buffer.from('после')))).toEqual(Buffer.from('после'));

  const started = start();
  expect(await answered('refuse', started.available())).toBe(false);
  const refused = answered('refuse', started.decrypt(before));
  await expect(refused).rejects.toMatchObject(unavailable);
});
