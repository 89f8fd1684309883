import { pathToFileURL } from 'node:url';
import dbus, { type Message as BusMessage, type MessageBus } from 'dbus-next';

const { Message, Variant } = dbus;
const CHOSEN = 0;
/** GNOME's answer to Escape. */
const CLOSED = 2;

/** Returns the bus object on which the desktop reports the result of a file dialog. */
export function requestPath({ body, sender = '' }: BusMessage): string {
  const owner = sender.slice(1).replaceAll('.', '_');
  return `/org/freedesktop/portal/desktop/request/${owner}/${body[2].handle_token.value}`;
}

/**
 * Opens a file dialog as a desktop does. The user chooses these files at once, or closes the dialog if the list is empty;
 * without a list, the dialog stays open.
 */
export function openFileDialog(desktop: MessageBus, request: BusMessage, paths?: readonly string[]): void {
  const path = requestPath(request);
  desktop.send(Message.newMethodReturn(request, 'o', [path]));
  if (!paths) return;
  const uris = paths.map((chosen) => pathToFileURL(chosen).href);
  const results = { uris: new Variant('as', uris) };
  desktop.send(
    Message.newSignal(path, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', [
      uris.length > 0 ? CHOSEN : CLOSED,
      results,
    ]),
  );
}

/** Starts a desktop that answers file dialogs at once with the files that the test has set. */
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
