import type { Served } from '../../../shared/bridge/operation.ts';
import { googleCalendarOperations } from '../../../shared/calendar/operations.ts';
import type { createGoogleCalendarService } from './google-calendar-service.ts';

type Service = ReturnType<typeof createGoogleCalendarService>;
type Operations = Served<typeof googleCalendarOperations>;

/** Google Calendar, loaded when the calendar or its settings are opened. */
export function createGoogleCalendarOnUse(dependencies: Parameters<typeof createGoogleCalendarService>[0]) {
  let service: Promise<Service> | undefined;
  const operation = (name: keyof Operations) => async (input: never) => {
    service ??= import('./google-calendar-service.ts').then((module) =>
      module.createGoogleCalendarService(dependencies),
    );
    return (await service).operations[name](input);
  };
  const names = Object.keys(googleCalendarOperations) as (keyof Operations)[];
  return {
    cancel: async () => (await service)?.cancel(),
    operations: Object.fromEntries(names.map((name) => [name, operation(name)])) as Operations,
  };
}
