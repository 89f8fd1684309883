import { awaitAnswer } from './desktop-answer.ts';
import type { DesktopBus } from './desktop-bus.ts';

const KEYRINGS = {
  name: 'org.freedesktop.secrets',
  path: '/org/freedesktop/secrets',
  interface: 'org.freedesktop.Secret.Service',
};
/** The answer if there is no such keyring, or no question to ask. */
const NONE = '/';

/**
 * Creates the default keyring if there is none yet, as after an automatic sign-in. The desktop asks the user for its
 * password. Other programs will store their passwords there too.
 */
export async function createMissingKeyring(bus: DesktopBus): Promise<void> {
  const [existing] = await bus.call(KEYRINGS, 'ReadAlias', 's', 'default');
  if (existing !== NONE) return;
  const { Variant } = await import('dbus-next');
  const properties = { 'org.freedesktop.Secret.Collection.Label': new Variant('s', 'Связка по умолчанию') };
  const [, path] = await bus.call(KEYRINGS, 'CreateCollection', 'a{sv}s', properties, 'default');
  if (path === NONE) return;
  const prompt = { ...KEYRINGS, path: String(path), interface: 'org.freedesktop.Secret.Prompt' };
  const { answer, stop } = await awaitAnswer(bus, prompt, 'Completed');
  try {
    await bus.call(prompt, 'Prompt', 's', '');
    const [isDismissed] = await answer;
    if (isDismissed) throw new Error('The user wants no keyring');
  } finally {
    stop();
  }
}
