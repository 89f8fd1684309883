import { setTimeout as delay } from 'node:timers/promises';
import type { DBusError } from 'dbus-native';
import { awaitAnswer } from './desktop-answer.ts';
import { BUS_ITSELF, type DesktopBus } from './desktop-bus.ts';

/** The first keyring that starts in a session gets this name. */
const SHARED_NAME = 'org.freedesktop.secrets';
/** The others answer only under names of their own. After an automatic sign-in, the bus starts KWallet only by these. */
const GNOME_KEYRING = 'org.gnome.keyring';
const KWALLET = /^org\.kde\.(kwalletd\d|secretservicecompat)$/;

/** Marks the program's entries in a keyring. */
const KEYRING_SERVICE = 'Velmora Mail';
/** The answer if there is no such keyring, or no question to ask. */
const NONE = '/';

export type Keyring = ReturnType<typeof createKeyring>;

/**
 * The keyrings of this computer, which are started as needed. The one that serves the session comes first. An undefined
 * one at the end stands for those that are installed but don't answer, such as a KWallet that is switched off.
 */
export async function* findKeyrings(bus: DesktopBus): AsyncGenerator<Keyring | undefined, undefined> {
  const lists = await Promise.all(
    ['ListNames', 'ListActivatableNames'].map((list) => bus.call(BUS_ITSELF, list)),
  );
  const names = new Set(lists.flat(2).map(String));
  if (names.has(SHARED_NAME)) yield createKeyring(bus, SHARED_NAME);
  // KWallet 6 is also listed as kwalletd5. If it is switched off, a call to that name waits for the time limit.
  const wallet = [...names]
    .filter((name) => KWALLET.test(name))
    .sort()
    .at(-1);
  const others = [...names]
    .filter((name) => name === GNOME_KEYRING || name === wallet)
    .map((name) => createKeyring(bus, name));
  const states = await Promise.all(others.map((keyring) => keyring.state()));
  yield* others.filter((_, index) => states[index] === 'ready');
  if (states.includes('silent')) yield undefined;
}

function createKeyring(bus: DesktopBus, name: string) {
  const at = (path: unknown, kind: string) => ({
    name,
    path: String(path),
    interface: `org.freedesktop.Secret.${kind}`,
  });
  const service = at('/org/freedesktop/secrets', 'Service');
  const attributesOf = (entry: string) => ({ service: KEYRING_SERVICE, username: entry });

  async function defaultCollection(): Promise<unknown> {
    const [collection] = await bus.call(service, 'ReadAlias', 's', 'default');
    return collection;
  }

  /** Waits while the desktop asks the user for a password. */
  async function answered(prompt: unknown): Promise<void> {
    if (prompt === NONE) return;
    const question = at(prompt, 'Prompt');
    const { answer, stop } = await awaitAnswer(bus, question, 'Completed');
    try {
      await bus.call(question, 'Prompt', 's', '');
      const [isDismissed] = await answer;
      if (isDismissed) throw new Error('The user has not opened the keyring');
    } finally {
      stop();
    }
  }

  async function unlock(path: unknown): Promise<void> {
    const [, prompt] = await bus.call(service, 'Unlock', 'ao', [path]);
    await answered(prompt);
  }

  /** The bus passes secrets only between programs of this user, so they aren't encrypted once more. */
  async function openSession(): Promise<unknown> {
    const [, session] = await bus.call(service, 'OpenSession', 'sv', 'plain', ['s', '']);
    return session;
  }

  return {
    /** "unable": this service can't keep the program's keys. */
    async state(): Promise<'ready' | 'silent' | 'unable'> {
      for (let attempt = 0; attempt < 50; attempt += 1) {
        try {
          await defaultCollection();
          return 'ready';
        } catch (error) {
          if (!/\.Unknown/.test((error as DBusError).dbusName ?? '')) return 'silent';
          // KWallet before version 5.97 has the name, but not the service.
          if (name !== GNOME_KEYRING) return 'unable';
          // GNOME Keyring has its name a moment before it answers.
          await delay(100);
        }
      }
      return 'silent';
    },

    async read(entry: string): Promise<string | undefined> {
      const found = await bus.call(service, 'SearchItems', 'a{ss}', attributesOf(entry));
      const [unlocked, locked] = found as [string[], string[]];
      const item = unlocked[0] ?? locked[0];
      if (!item) return undefined;
      if (unlocked.length === 0) await unlock(item);
      const [secret] = await bus.call(at(item, 'Item'), 'GetSecret', 'o', await openSession());
      const [, , value] = secret as [unknown, unknown, Buffer];
      return value.toString();
    },

    async write(entry: string, value: string): Promise<void> {
      const collection = await defaultCollection();
      await unlock(collection);
      const properties = [
        ['org.freedesktop.Secret.Item.Label', ['s', `${entry}@${KEYRING_SERVICE}`]],
        ['org.freedesktop.Secret.Item.Attributes', ['a{ss}', attributesOf(entry)]],
      ];
      const secret = [await openSession(), Buffer.alloc(0), Buffer.from(value), 'text/plain'];
      const input = [properties, secret, true];
      const [, prompt] = await bus.call(
        at(collection, 'Collection'),
        'CreateItem',
        'a{sv}(oayays)b',
        ...input,
      );
      await answered(prompt);
    },

    /**
     * Lets the user choose a password for a new keyring if there is none yet, as after an automatic sign-in. Other
     * programs will store their passwords there too.
     */
    async createIfMissing(): Promise<void> {
      if ((await defaultCollection()) !== NONE) return;
      const properties = [['org.freedesktop.Secret.Collection.Label', ['s', 'Связка по умолчанию']]];
      const [, prompt] = await bus.call(service, 'CreateCollection', 'a{sv}s', properties, 'default');
      await answered(prompt);
    },
  };
}
