/*
 * Stands in for the desktop portal: it answers OpenFile and SaveFile calls on the bus with fixed
 * paths. Disposing the result disconnects it from the bus.
 */
import { pathToFileURL } from 'node:url';
import dbus, { type Message as BusMessage } from 'dbus-next';

const { Message, Variant } = dbus;
const PORTAL = 'org.freedesktop.portal.Desktop';

/** Plays the desktop's file dialogs on the session bus of `env`; the user always chooses `paths`. */
export async function chooseFiles(env: NodeJS.ProcessEnv, paths: readonly string[]) {
  const bus = dbus.sessionBus({ busAddress: env.DBUS_SESSION_BUS_ADDRESS ?? '' });
  bus.addMethodHandler((message: BusMessage) => {
    const { member = '', body, sender = '' } = message;
    if (member !== 'OpenFile' && member !== 'SaveFile') return false;
    // The answer's path is built from the caller's bus name and token: sender ":1.42" with token
    // "t1" gives "…/request/1_42/t1".
    const owner = sender.slice(1).replaceAll('.', '_');
    const request = `/org/freedesktop/portal/desktop/request/${owner}/${body[2].handle_token.value}`;
    // The reply with the request's path goes out before the signal that carries the files.
    bus.send(Message.newMethodReturn(message, 'o', [request]));
    const uris = paths.map((path) => pathToFileURL(path).href);
    const answer = [0, { uris: new Variant('as', uris) }];
    bus.send(Message.newSignal(request, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', answer));
    return true;
  });
  await bus.requestName(PORTAL, 0);
  return { [Symbol.dispose]: () => bus.disconnect() };
}
