import { toLocalDateTimeInput } from '../kit/local-date-time.ts';

/** The months that events can be in, as "YYYY-MM". */
export const FIRST_MONTH = '1900-01';
export const LAST_MONTH = '2200-12';

const MONTH_NAME = new Intl.DateTimeFormat('ru', { month: 'long', year: 'numeric' });

export const localDay = (date: Date): string => toLocalDateTimeInput(date).slice(0, 10);
export const currentMonth = (): string => monthOf(new Date().toISOString());
export const formatMonth = (month: string): string => MONTH_NAME.format(monthStartNoon(month));

/** The month of a day, or of an instant as the computer's own calendar has it. */
export function monthOf(value: string): string {
  return (value.length === 10 ? value : localDay(new Date(value))).slice(0, 7);
}

export function addMonths(month: string, count: number): string {
  const date = monthStartNoon(month);
  date.setMonth(date.getMonth() + count);
  return localDay(date).slice(0, 7);
}

/** Counted in UTC, where every day has 24 hours. */
export function addDays(day: string, count: number): string {
  const date = new Date(day);
  date.setUTCDate(date.getUTCDate() + count);
  return date.toISOString().slice(0, 10);
}

/** At noon no change of the clock moves a date to another day. */
export const monthStartNoon = (month: string): Date => new Date(`${month}-01T12:00:00`);
