import type { DesktopBus } from './desktop-bus.ts';
import { findKeyrings } from './keyrings.ts';

/**
 * Returns advice if no keyring is available, without which no mail can be connected. This doesn't ask the user for a
 * password. The keyring needn't be running, because the bus starts it.
 */
export async function missingKeyring(session: DesktopBus): Promise<string | undefined> {
  try {
    const { value: keyring } = await findKeyrings(session).next();
    if (keyring) return undefined;
    return 'Не найдена связка ключей, которая защищает пароли, поэтому почту подключить не получится. Установите GNOME Keyring (sudo apt-get install gnome-keyring) или включите KWallet (от версии 5.97) и запустите программу снова.';
  } catch {
    return 'Программа запущена вне сеанса рабочего стола, поэтому связка ключей недоступна и почту подключить не получится. Запустите её из сеанса или так: dbus-run-session -- npm start';
  }
}
