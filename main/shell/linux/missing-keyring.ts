import { BUS_ITSELF, type DesktopBus } from './desktop-bus.ts';

const KEYRING = 'org.freedesktop.secrets';

/**
 * Returns advice if no keyring is available, without which no mail can be connected. This doesn't ask the user for a
 * password. The keyring needn't be running, because the bus starts it.
 */
export async function missingKeyring(session: DesktopBus): Promise<string | undefined> {
  try {
    const lists = ['ListNames', 'ListActivatableNames'].map((list) => session.call(BUS_ITSELF, list));
    const names = (await Promise.all(lists)).flat(2);
    if (names.includes(KEYRING)) return undefined;
    return 'Не найдена связка ключей, которая защищает пароли, поэтому почту подключить не получится. Установите GNOME Keyring (sudo apt-get install gnome-keyring) или KWallet и запустите программу снова.';
  } catch {
    return 'Программа запущена вне сеанса рабочего стола, поэтому связка ключей недоступна и почту подключить не получится. Запустите её из сеанса или так: dbus-run-session -- npm start';
  }
}
