import dbus, { type Message as BusMessage } from 'dbus-next';

const { Message } = dbus;
const NAME = 'org.freedesktop.Notifications';
const PATH = '/org/freedesktop/Notifications';

/** Stands in for the desktop's notification service. */
export async function startDesktopNotices({ DBUS_SESSION_BUS_ADDRESS: busAddress = '' }: NodeJS.ProcessEnv) {
  const desktop = dbus.sessionBus({ busAddress });
  const shown: { title: string; body: string }[] = [];
  let lastId = 0;
  desktop.addMethodHandler((message: BusMessage) => {
    const { member = '', body } = message;
    if (member === 'GetCapabilities') desktop.send(Message.newMethodReturn(message, 'as', [['body']]));
    else if (member === 'Notify') {
      shown.push({ title: body[3], body: body[4] });
      lastId += 1;
      desktop.send(Message.newMethodReturn(message, 'u', [lastId]));
    } else return false;
    return true;
  });
  await desktop.requestName(NAME, 0);
  return {
    shown,
    /** Clicks the last notification. */
    click: () => desktop.send(Message.newSignal(PATH, NAME, 'ActionInvoked', 'us', [lastId, 'default'])),
    close: () => desktop.disconnect(),
  };
}
