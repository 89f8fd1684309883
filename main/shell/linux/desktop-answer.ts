import { BUS_ITSELF, type DesktopBus } from './desktop-bus.ts';

type Source = Parameters<DesktopBus['on']>[0];

/**
 * Waits for the signal with which a desktop service tells what the user has answered. There is no time limit, but
 * `answer` rejects if the service ends, because then no answer would come.
 */
export async function awaitAnswer(bus: DesktopBus, source: Source, member: string) {
  const { promise: answer, resolve, reject } = Promise.withResolvers<unknown[]>();
  answer.catch(() => {});
  const stops = await Promise.all([
    bus.on(source, member, (...body) => resolve(body)),
    bus.on(BUS_ITSELF, 'NameOwnerChanged', (name, _, owner) => {
      if (name === source.name && owner === '') reject(new Error(`${name} has ended`));
    }),
  ]);
  return {
    answer,
    stop() {
      for (const stop of stops) stop();
    },
  };
}
