import { once } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import type { Message as BusMessage, MessageBus } from 'dbus-next';
import { loadedOnce } from '../../kit/loaded-once.ts';

const ANSWER_TIMEOUT = 10_000;

type Call = Parameters<DesktopBus['call']>;
type Service = { name: string; path: string; interface: string };

/** The session's or the system's message bus, over which the desktop's own services are reached. */
export type DesktopBus = {
  call(service: Service, member: string, signature?: string, ...body: unknown[]): Promise<unknown[]>;
  /**
   * Calls back with what each signal of the service carries, until the returned function is called. Every program on the
   * bus can send such signals; only those of the service itself count.
   */
  on(service: Service, member: string, listener: (...body: unknown[]) => void): Promise<() => void>;
  /** The name under which services know this connection. */
  ownName(): Promise<string>;
  close(): void;
};

/** Connects at the first use. A bus that went away is looked for again at the next. */
export function createDesktopBus(kind: 'session' | 'system', env: NodeJS.ProcessEnv): DesktopBus {
  const connected = loadedOnce(async (): Promise<MessageBus> => {
    // Only loaded when something of the desktop is needed: it takes as long as the rest of the program.
    const { default: dbus } = await import('dbus-next');
    const busAddress = env.DBUS_SESSION_BUS_ADDRESS;
    const bus =
      kind === 'system' ? dbus.systemBus() : dbus.sessionBus(busAddress === undefined ? {} : { busAddress });
    bus.on('error', connected.forget);
    await inTime(once(bus, 'connect'));
    return bus;
  });

  async function callOver(connection: MessageBus, ...[service, member, signature = '', ...body]: Call) {
    const { Message } = await import('dbus-next');
    const { name: destination, ...target } = service;
    const message = new Message({ destination, ...target, member, signature, body });
    return (await inTime(connection.call(message)))?.body ?? [];
  }

  /** The bus gives each connection a name that no other can take. Undefined when nobody offers the service. */
  const ownerOf = (connection: MessageBus, service: string): Promise<unknown> =>
    callOver(connection, BUS_ITSELF, 'GetNameOwner', 's', service).then(
      ([owner]) => owner,
      () => undefined,
    );

  return {
    call: async (...call) => callOver(await connected.get(), ...call),
    async on({ name, ...source }, member, listener) {
      const connection = await connected.get();
      const signal = { ...source, member };
      const rule = Object.entries({ type: 'signal', sender: name, ...signal })
        .map(([key, value]) => `${key}='${value}'`)
        .join();
      const receive = async (message: BusMessage) => {
        const isWanted = Object.entries(signal).every(
          ([key, value]) => message[key as keyof typeof signal] === value,
        );
        // The rule keeps nothing away that was sent to this program directly.
        if (isWanted && (await ownerOf(connection, name)) === message.sender) listener(...message.body);
      };
      const stop = () => {
        connection.off('message', receive);
        // Otherwise every file dialog would leave a rule behind, of which the bus allows only so many.
        callOver(connection, BUS_ITSELF, 'RemoveMatch', 's', rule).catch(() => {});
      };
      connection.on('message', receive);
      await callOver(connection, BUS_ITSELF, 'AddMatch', 's', rule);
      return stop;
    },
    async ownName() {
      return String(((await connected.get()) as MessageBus & { name: string }).name);
    },
    close() {
      connected
        .getIfLoaded()
        .then((connection) => connection?.disconnect())
        .catch(() => {});
      connected.forget();
    },
  };
}

/** Offers what the bus itself can do, and tells what happens on it. */
export const BUS_ITSELF = {
  name: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};

async function inTime<Value>(answer: Promise<Value>): Promise<Value> {
  const late = delay(ANSWER_TIMEOUT, undefined, { ref: false }).then(() => {
    throw new Error('The desktop service does not answer');
  });
  return Promise.race([answer, late]);
}
