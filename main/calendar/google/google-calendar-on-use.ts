import type { createGoogleCalendarService } from './google-calendar-service.ts';

type Service = ReturnType<typeof createGoogleCalendarService>;
type Operations = Service['operations'];

const NAMES: readonly (keyof Operations)[] = [
  ...(['getGoogleCalendarState', 'importGoogleCalendarClient', 'connectGoogleCalendar'] as const),
  ...(['openGoogleCalendarInBrowser', 'cancelGoogleCalendarConnection'] as const),
  ...(['disconnectGoogleCalendar', 'setGoogleCalendarSelection'] as const),
  ...(['getGoogleCalendarMonth', 'refreshGoogleCalendar'] as const),
  ...(['updateGoogleCalendarEvent', 'respondToGoogleCalendarEvent'] as const),
  ...(['createGoogleCalendarEvent', 'getGoogleCalendarCreateStatus'] as const),
  ...(['deleteGoogleCalendarEvent', 'getGoogleCalendarDeleteStatus'] as const),
];

/** Google Calendar, loaded when the calendar or its settings are opened. */
export function createGoogleCalendarOnUse(dependencies: Parameters<typeof createGoogleCalendarService>[0]) {
  let service: Promise<Service> | undefined;
  const operation = (name: keyof Operations) => async (input: never) => {
    service ??= import('./google-calendar-service.ts').then((module) =>
      module.createGoogleCalendarService(dependencies),
    );
    return (await service).operations[name](input);
  };
  return {
    cancel: async () => (await service)?.cancel(),
    operations: Object.fromEntries(NAMES.map((name) => [name, operation(name)])) as Operations,
  };
}
