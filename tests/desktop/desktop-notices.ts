import dbus, { type Message as BusMessage } from 'dbus-next';

const { Message } = dbus;
const NAME = 'org.freedesktop.Notifications';
const PATH = '/org/freedesktop/Notifications';

/** GNOME's. */
const CAPABILITIES = ['actions', 'body', 'body-markup', 'icon-static', 'persistence', 'sound'];

type Shown = { title: string; body: string };

/** Stands in for the desktop's notification service. */
export async function startDesktopNotices({ DBUS_SESSION_BUS_ADDRESS: busAddress = '' }: NodeJS.ProcessEnv) {
  const desktop = dbus.sessionBus({ busAddress });
  const shown: Shown[] = [];
  let last = { id: 0, sender: '', actions: [] as string[] };
  desktop.addMethodHandler((message: BusMessage) => {
    const { member = '', body, sender = '' } = message;
    const reply = (signature: string, ...values: unknown[]) =>
      desktop.send(Message.newMethodReturn(message, signature, values));
    if (member === 'GetCapabilities') reply('as', CAPABILITIES);
    else if (member === 'GetServerInformation') reply('ssss', 'gnome-shell', 'GNOME', '48.4', '1.2');
    else if (member === 'Notify') {
      shown.push({ title: body[3], body: body[4] });
      last = { id: last.id + 1, sender, actions: body[5] };
      reply('u', last.id);
    } else return false;
    return true;
  });
  await desktop.requestName(NAME, 0);
  /** Only the program that has shown the notification hears of it. */
  const tell = (member: string, signature: string, ...body: unknown[]) =>
    desktop.send(
      Object.assign(Message.newSignal(PATH, NAME, member, signature, body), { destination: last.sender }),
    );
  return {
    shown,
    /** Clicks the last notification, which then disappears. */
    click() {
      if (last.actions.includes('default')) tell('ActionInvoked', 'us', last.id, 'default');
      tell('NotificationClosed', 'uu', last.id, 2);
    },
    close: () => desktop.disconnect(),
  };
}
