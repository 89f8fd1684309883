import { toLocalDateTimeInput } from '../kit/controls/local-date-time.ts';
import { dateFormat } from '../kit/date-format.ts';

/** The supported range of months, as "YYYY-MM". */
export const FIRST_MONTH = '1900-01';
export const LAST_MONTH = '2200-12';

const writeMonth = dateFormat({ month: 'long', year: 'numeric' });

export const localDay = (date: Date): string => toLocalDateTimeInput(date).slice(0, 10);
export const currentMonth = (): string => localDay(new Date()).slice(0, 7);
export const formatMonth = (month: string): string => writeMonth(monthStartNoon(month));

/** The day of a date, or the local day of an instant. */
export const dayOf = (value: string): string => (value.length === 10 ? value : localDay(new Date(value)));
export const monthOf = (value: string): string => dayOf(value).slice(0, 7);

export function addMonths(month: string, count: number): string {
  const date = monthStartNoon(month);
  date.setMonth(date.getMonth() + count);
  return localDay(date).slice(0, 7);
}

/** In UTC, where every day has 24 hours. */
export function addDays(day: string, count: number): string {
  const date = new Date(day);
  date.setUTCDate(date.getUTCDate() + count);
  return date.toISOString().slice(0, 10);
}

/** At noon a change to daylight saving can't move a time to another day. */
export const monthStartNoon = (month: string): Date => new Date(`${month}-01T12:00:00`);
