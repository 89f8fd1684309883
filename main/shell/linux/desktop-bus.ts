import { once } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import type { Message as BusMessage, MessageBus } from 'dbus-next';
import { loadedOnce } from '../../kit/waiting/loaded-once.ts';

const ANSWER_TIMEOUT = 10_000;

type Call = Parameters<DesktopBus['call']>;
type Service = { name: string; path: string; interface: string };

/** The session's or the system's message bus, which connects to the services of the desktop. */
export type DesktopBus = {
  call(service: Service, member: string, signature?: string, ...body: unknown[]): Promise<unknown[]>;
  /**
   * Calls `listener` with the content of each such signal from the service. Returns a function that stops this.
   * Signals that other programs send in the service's name are ignored.
   */
  on(service: Service, member: string, listener: (...body: unknown[]) => void): Promise<() => void>;
  /** The name of this connection on the bus. */
  ownName(): Promise<string>;
  close(): void;
};

/** Connects when first used, and again after the bus was lost. */
export function createDesktopBus(kind: 'session' | 'system', env: NodeJS.ProcessEnv): DesktopBus {
  const connected = loadedOnce(async (): Promise<MessageBus> => {
    // Loaded only when needed, because it takes as long to load as the rest of the program.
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

  /**
   * Returns the connection that offers a service; undefined if there is none. The bus assigns these names, so they
   * can't be forged.
   */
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
        // The rule doesn't filter signals that were sent directly to this program.
        if (isWanted && (await ownerOf(connection, name)) === message.sender) listener(...message.body);
      };
      const stop = () => {
        connection.off('message', receive);
        // Each file dialog adds a rule, and the bus limits their number.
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

/** The bus's own service. */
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
