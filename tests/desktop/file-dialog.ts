import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import dbus, { type Message as BusMessage, type MessageBus } from 'dbus-next';

const { Message, Variant } = dbus;
const CHOSEN = 0;
/** GNOME's answer to Escape. */
const CLOSED = 2;
/** The window needs 100 ms to appear. */
const QUICK_ESCAPE_MS = 300;

/** Returns the bus object on which the desktop reports the result of a file dialog. */
export function requestPath({ body, sender = '' }: BusMessage): string {
  const owner = sender.slice(1).replaceAll('.', '_');
  return `/org/freedesktop/portal/desktop/request/${owner}/${body[2].handle_token.value}`;
}

/**
 * What the user does with a file dialog: choose these files, or close it with Escape if the list is empty. "missing": the
 * desktop can't open the dialog, and answers as to Escape.
 */
export type DialogAnswer = readonly string[] | 'missing';

/** Answers a file dialog as GNOME does. Without an answer, the dialog stays open. */
export async function openFileDialog(desktop: MessageBus, request: BusMessage, answer?: DialogAnswer) {
  const path = requestPath(request);
  desktop.send(Message.newMethodReturn(request, 'o', [path]));
  if (!answer) return;
  const uris = answer === 'missing' ? [] : answer.map((chosen) => pathToFileURL(chosen).href);
  const results = { uris: new Variant('as', uris) };
  const code = uris.length > 0 ? CHOSEN : CLOSED;
  if (answer !== 'missing' && code === CLOSED) await pause(QUICK_ESCAPE_MS);
  desktop.send(
    Message.newSignal(path, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', [code, results]),
  );
}

/** Starts a desktop that answers file dialogs at once with the files that the test has set. */
export async function startFileDialogs({ DBUS_SESSION_BUS_ADDRESS: busAddress = '' }: NodeJS.ProcessEnv) {
  const desktop = dbus.sessionBus({ busAddress });
  const dialogs = { chosen: [] as string[], [Symbol.dispose]: () => desktop.disconnect() };
  desktop.addMethodHandler((message: BusMessage) => {
    if (message.member !== 'OpenFile' && message.member !== 'SaveFile') return false;
    void openFileDialog(desktop, message, dialogs.chosen);
    return true;
  });
  await desktop.requestName('org.freedesktop.portal.Desktop', 0);
  return dialogs;
}
