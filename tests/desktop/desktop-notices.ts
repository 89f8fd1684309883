import { createClient, type Message, messageType } from 'dbus-native';

const NAME = 'org.freedesktop.Notifications';
const PATH = '/org/freedesktop/Notifications';
const NO_REPLY = 1;

/** GNOME's. */
const CAPABILITIES = ['actions', 'body', 'body-markup', 'icon-static', 'persistence', 'sound'];

type Shown = { title: string; body: string };
/** The name and icon of the program, the texts, and some settings. */
type Notice = [
  string,
  number,
  string,
  title: string,
  body: string,
  actions: string[],
  object,
  number,
  Message,
];

/** Stands in for the desktop's notification service. */
export async function startDesktopNotices({ DBUS_SESSION_BUS_ADDRESS: busAddress = '' }: NodeJS.ProcessEnv) {
  const desktop = createClient({ busAddress });
  const shown: Shown[] = [];
  let last = { id: 0, sender: '', actions: [] as string[] };
  const serve = (member: string, signature: string, answer: (...request: Notice) => unknown) =>
    desktop.setMethodCallHandler(PATH, NAME, member, [answer, signature]);
  serve('GetCapabilities', 'as', () => CAPABILITIES);
  serve('GetServerInformation', 'ssss', () => ['gnome-shell', 'GNOME', '48.4', '1.2']);
  serve('Notify', 'u', (...[, , , title, body, actions, , , { sender = '' }]) => {
    shown.push({ title, body });
    last = { id: last.id + 1, sender, actions };
    return last.id;
  });
  await desktop.requestName(NAME, 0);
  /** Only the program that has shown the notification hears of it. */
  function tell(member: string, signature: string, ...body: unknown[]) {
    const signal = { type: messageType.signal, flags: NO_REPLY, destination: last.sender };
    desktop.invoke({ ...signal, path: PATH, interface: NAME, member, signature, body });
  }
  return {
    shown,
    /** Clicks the last notification, which then disappears. */
    click() {
      if (last.actions.includes('default')) tell('ActionInvoked', 'us', last.id, 'default');
      tell('NotificationClosed', 'uu', last.id, 2);
    },
    close: () => desktop.close(),
  };
}
