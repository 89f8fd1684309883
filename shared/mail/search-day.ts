import { matches } from '../text.ts';
import { UserError } from '../user-error.ts';

/** Returns the start of a day in UTC; undefined if no day is given. */
export function searchDay(value: unknown): Date | undefined {
  if (value === undefined || value === null || value === '') return undefined;
  if (!matches(value, /^\d{4}-\d{2}-\d{2}$/)) throw new UserError('Укажите дату в формате ГГГГ-ММ-ДД.');
  const day = new Date(`${value}T00:00:00.000Z`);
  // `Date` turns some impossible dates, such as 30 February, into a day of the next month.
  if (Number.isNaN(day.getTime()) || !day.toISOString().startsWith(value)) {
    throw new UserError('Некорректная дата поиска.');
  }
  return day;
}
