/*
 * Offers the operations of Google Calendar before their code is loaded. The names come from the
 * shared description, and each operation waits for the one service before it passes its input on.
 */
import type { Served } from '../../../shared/bridge/operation.ts';
import { googleCalendarOperations } from '../../../shared/calendar/operations.ts';
import { loadedOnce } from '../../kit/waiting/loaded-once.ts';
import type { createGoogleCalendarService } from './google-calendar-service.ts';

type Service = ReturnType<typeof createGoogleCalendarService>;
type Operations = Served<typeof googleCalendarOperations>;

/** Loads the code for Google Calendar when it is first needed. */
export function createGoogleCalendarOnUse(dependencies: Parameters<typeof createGoogleCalendarService>[0]) {
  // The import above concerns types and vanishes at run time, so this one is what loads the
  // module.
  const service = loadedOnce(async (): Promise<Service> => {
    const { createGoogleCalendarService } = await import('./google-calendar-service.ts');
    return createGoogleCalendarService(dependencies);
  });
  const operation = (name: keyof Operations) => async (input: never) =>
    (await service.get()).operations[name](input);
  const names = Object.keys(googleCalendarOperations) as (keyof Operations)[];
  // A sign-in can't be running before the service is loaded, so `cancel` doesn't load it.
  return {
    cancel: async () => (await service.getIfLoaded())?.cancel(),
    operations: Object.fromEntries(names.map((name) => [name, operation(name)])) as Operations,
  };
}
