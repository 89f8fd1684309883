import { pathToFileURL } from 'node:url';
import dbus, { type Message as BusMessage, type MessageBus } from 'dbus-next';

const { Message, Variant } = dbus;
const CHOSEN = 0;
const CANCELLED = 1;

/** Where the desktop tells what became of a file dialog. */
export function requestPath({ body, sender = '' }: BusMessage): string {
  const owner = sender.slice(1).replaceAll('.', '_');
  return `/org/freedesktop/portal/desktop/request/${owner}/${body[2].handle_token.value}`;
}

/** Opens a file dialog as a desktop does. The user chooses these files at once, or none; without a list, nothing yet. */
export function openFileDialog(desktop: MessageBus, request: BusMessage, paths?: readonly string[]): void {
  const path = requestPath(request);
  desktop.send(Message.newMethodReturn(request, 'o', [path]));
  if (!paths) return;
  const uris = paths.map((chosen) => pathToFileURL(chosen).href);
  const results = { uris: new Variant('as', uris) };
  desktop.send(
    Message.newSignal(path, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', [
      uris.length > 0 ? CHOSEN : CANCELLED,
      results,
    ]),
  );
}

/** A desktop whose file dialogs are answered at once, with what the test lays ready. */
export async function startFileDialogs({ DBUS_SESSION_BUS_ADDRESS: busAddress = '' }: NodeJS.ProcessEnv) {
  const desktop = dbus.sessionBus({ busAddress });
  const dialogs = { chosen: [] as string[], [Symbol.dispose]: () => desktop.disconnect() };
  desktop.addMethodHandler((message: BusMessage) => {
    if (message.member !== 'OpenFile' && message.member !== 'SaveFile') return false;
    openFileDialog(desktop, message, dialogs.chosen);
    return true;
  });
  await desktop.requestName('org.freedesktop.portal.Desktop', 0);
  return dialogs;
}
