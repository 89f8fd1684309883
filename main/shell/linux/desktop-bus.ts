import { once } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import type { MessageBus } from 'dbus-next';
import { loadedOnce } from '../../kit/loaded-once.ts';

const ANSWER_TIMEOUT = 10_000;

type Call = Parameters<DesktopBus['call']>;
type Signal = { interface: string; member: string; path?: string };

/** The session's or the system's message bus, over which the desktop's own services are reached. */
export type DesktopBus = {
  call(
    service: { name: string; path: string; interface: string },
    member: string,
    signature?: string,
    ...body: unknown[]
  ): Promise<unknown[]>;
  /** Calls back with what each signal carries, until the returned function is called. */
  on(signal: Signal, listener: (...body: unknown[]) => void): Promise<() => void>;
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

  return {
    call: async (...call) => callOver(await connected.get(), ...call),
    async on(signal, listener) {
      const connection = await connected.get();
      const rule = Object.entries({ type: 'signal', ...signal })
        .map(([key, value]) => `${key}='${value}'`)
        .join();
      const receive = (message: Signal & { body: unknown[] }) => {
        const isWanted = Object.entries(signal).every(
          ([key, value]) => message[key as keyof Signal] === value,
        );
        if (isWanted) listener(...message.body);
      };
      connection.on('message', receive);
      await callOver(connection, BUS_ITSELF, 'AddMatch', 's', rule);
      return () => {
        connection.off('message', receive);
        // Otherwise every file dialog would leave a rule behind, of which the bus allows only so many.
        callOver(connection, BUS_ITSELF, 'RemoveMatch', 's', rule).catch(() => {});
      };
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

const BUS_ITSELF = {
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
