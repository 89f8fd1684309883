import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { createClient, type Message, type MessageBus } from 'dbus-native';

const PORTAL = '/org/freedesktop/portal/desktop';
const CHOSEN = 0;
/** GNOME's answer to Escape. */
const CLOSED = 2;
/** The window needs 100 ms to appear. */
const QUICK_ESCAPE_MS = 300;

/** Returns the bus object on which the desktop reports the result of a file dialog. */
export function requestPath({ body, sender = '' }: Message): string {
  const owner = sender.slice(1).replaceAll('.', '_');
  const [, , { handle_token: token }] = body as [string, string, { handle_token: string }];
  return `${PORTAL}/request/${owner}/${token}`;
}

/**
 * What the user does with a file dialog: choose these files, or close it with Escape if the list is empty. "missing": the
 * desktop can't open the dialog, and answers as to Escape.
 */
export type DialogAnswer = readonly string[] | 'missing';

/** Answers a file dialog as GNOME does. */
export async function answerFileDialog(desktop: MessageBus, path: string, answer: DialogAnswer) {
  const uris = answer === 'missing' ? [] : answer.map((chosen) => pathToFileURL(chosen).href);
  const code = uris.length > 0 ? CHOSEN : CLOSED;
  // The call that has opened the dialog returns first.
  await pause(answer !== 'missing' && code === CLOSED ? QUICK_ESCAPE_MS : 0);
  const results = [['uris', ['as', uris]]];
  desktop.sendSignal(path, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', [code, results]);
}

/** Takes the place of the desktop's service for file dialogs. `open` returns the path of the dialog's answer. */
export async function serveFileDialogs(desktop: MessageBus, open: (request: Message) => unknown) {
  for (const method of ['OpenFile', 'SaveFile']) {
    const handle = (...request: unknown[]) => open(request.at(-1) as Message);
    desktop.setMethodCallHandler(PORTAL, 'org.freedesktop.portal.FileChooser', method, [handle, 'o']);
  }
  await desktop.requestName('org.freedesktop.portal.Desktop', 0);
}

/** Starts a desktop that answers file dialogs at once with the files that the test has set. */
export async function startFileDialogs({ DBUS_SESSION_BUS_ADDRESS: busAddress = '' }: NodeJS.ProcessEnv) {
  const desktop = createClient({ busAddress });
  const dialogs = { chosen: [] as string[], [Symbol.dispose]: () => void desktop.close() };
  await serveFileDialogs(desktop, (request) => {
    const path = requestPath(request);
    void answerFileDialog(desktop, path, dialogs.chosen);
    return path;
  });
  return dialogs;
}
