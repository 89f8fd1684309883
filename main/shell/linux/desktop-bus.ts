import type { Message, MessageBus } from 'dbus-native';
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
    // Loaded late, so that the window opens first.
    const { createClient } = await import('dbus-native');
    const bus = createClient({ busAddress: addressOf(kind, env), timeout: ANSWER_TIMEOUT });
    // Without listeners, a lost bus or a strange message from another program would end this one.
    bus.connection
      .on('close', connected.forget)
      .on('error', () => {})
      .on('handlerError', () => {});
    await bus.getId();
    return bus;
  });

  const callOver = (bus: MessageBus, ...[service, member, signature = '', ...body]: Call) => {
    const { name: destination, ...target } = service;
    return new Promise<unknown[]>((resolve, reject) => {
      bus.invoke({ destination, ...target, member, signature, body }, (error, ...answer) =>
        error ? reject(error) : resolve(answer),
      );
    });
  };

  /**
   * Returns the connection that offers a service; undefined if there is none. The bus assigns these names, so they
   * can't be forged.
   */
  const ownerOf = (bus: MessageBus, service: string): Promise<unknown> =>
    callOver(bus, BUS_ITSELF, 'GetNameOwner', 's', service).then(
      ([owner]) => owner,
      () => undefined,
    );

  return {
    call: async (...call) => callOver(await connected.get(), ...call),
    async on({ name, ...source }, member, listener) {
      const bus = await connected.get();
      const signal = { ...source, member };
      const rule = Object.entries({ type: 'signal', sender: name, ...signal })
        .map(([key, value]) => `${key}='${value}'`)
        .join();
      const receive = async (message: Message) => {
        const isWanted = Object.entries(signal).every(
          ([key, value]) => message[key as keyof typeof signal] === value,
        );
        // The rule doesn't filter signals that were sent directly to this program.
        if (isWanted && (await ownerOf(bus, name)) === message.sender) listener(...(message.body ?? []));
      };
      bus.connection.on('message', receive);
      await bus.addMatch(rule);
      return () => {
        bus.connection.off('message', receive);
        // Each file dialog adds a rule, and the bus limits their number.
        bus.removeMatch(rule);
      };
    },
    async ownName() {
      return String((await connected.get()).name);
    },
    close() {
      void connected.getIfLoaded().then((bus) => bus?.close());
    },
  };
}

/** The bus's own service. */
export const BUS_ITSELF = {
  name: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};

function addressOf(kind: 'session' | 'system', env: NodeJS.ProcessEnv): string {
  if (kind === 'system') return env.DBUS_SYSTEM_BUS_ADDRESS || 'unix:path=/var/run/dbus/system_bus_socket';
  // A terminal in which "su" has changed the user lacks the address.
  return env.DBUS_SESSION_BUS_ADDRESS || `unix:path=/run/user/${process.getuid?.()}/bus`;
}
