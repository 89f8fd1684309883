import { UserError } from '../../shared/user-error.ts';
import { fromLocalDateTimeInput, toLocalDateTimeInput } from '../kit/controls/local-date-time.ts';

const HOUR_MS = 3_600_000;
const YEAR_MS = 365 * 86_400_000;

/** The chosen time. `text` is the value of the date-and-time field. */
export type ReminderChoice = { when: 'custom'; text: string } | { when: 'hour' | 'tomorrow' };

/** The field's first value: the reminder's current time, unless it has passed. */
export function firstReminderTime(dueAt: string | undefined, now: number): string {
  const time = dueAt === undefined ? Number.NaN : Date.parse(dueAt);
  return toLocalDateTimeInput(time > now ? new Date(time) : tomorrowAtNine(now));
}

export function chosenTime(choice: ReminderChoice, now: number): Date {
  if (choice.when === 'custom') return fromLocalDateTimeInput(choice.text);
  return choice.when === 'hour' ? new Date(now + HOUR_MS) : tomorrowAtNine(now);
}

/** The due time as text for storing. Throws if it is out of range. */
export function requireDueTime(time: Date, now: number): string {
  const ahead = time.getTime() - now;
  if (!(ahead > 0 && ahead <= YEAR_MS)) {
    throw new UserError('Выберите время в будущем, в пределах ближайшего года.');
  }
  return time.toISOString();
}

function tomorrowAtNine(now: number): Date {
  const time = new Date(now);
  time.setDate(time.getDate() + 1);
  time.setHours(9, 0, 0, 0);
  return time;
}
