import { setTimeout as delay } from 'node:timers/promises';
import { BUS_ITSELF, type DesktopBus } from './desktop-bus.ts';

const KEYRING = 'org.freedesktop.secrets';
const WALLET = /^org\.kde\.kwalletd\d$/;

/**
 * Returns advice if no keyring is available, without which no mail can be connected. This doesn't ask the user for a
 * password. The keyring needn't be running, because the bus starts it.
 */
export async function missingKeyring(session: DesktopBus): Promise<string | undefined> {
  try {
    const names = await namesOn(session);
    if (names.some((name) => name === KEYRING || WALLET.test(name))) return undefined;
    return 'Не найдена связка ключей, которая защищает пароли, поэтому почту подключить не получится. Установите GNOME Keyring (sudo apt-get install gnome-keyring) или KWallet и запустите программу снова.';
  } catch {
    return 'Программа запущена вне сеанса рабочего стола, поэтому связка ключей недоступна и почту подключить не получится. Запустите её из сеанса или так: dbus-run-session -- npm start';
  }
}

/** Before version 6.14, the bus can start KWallet only under its own name, after an automatic sign-in for example. */
export async function startWallet(session: DesktopBus): Promise<void> {
  const names = await namesOn(session);
  const wallet = names.findLast((name) => WALLET.test(name));
  if (names.includes(KEYRING) || !wallet) return;
  await session.call(BUS_ITSELF, 'StartServiceByName', 'su', wallet, 0);
  // It offers the keyring a moment later.
  for (let attempt = 0; attempt < 50 && !(await namesOn(session)).includes(KEYRING); attempt += 1) {
    await delay(100);
  }
}

/** KWallet and GNOME Keyring offer the same service, and whichever starts first serves the session. */
export async function hasTwoKeyrings(session: DesktopBus): Promise<boolean> {
  const names = await namesOn(session);
  return names.includes('org.gnome.keyring') && names.some((name) => WALLET.test(name));
}

async function namesOn(session: DesktopBus): Promise<string[]> {
  const lists = ['ListNames', 'ListActivatableNames'].map((list) => session.call(BUS_ITSELF, list));
  return (await Promise.all(lists)).flat(2) as string[];
}
