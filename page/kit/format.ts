import { cutText } from '../../shared/text.ts';
import { dateFormat } from './date-format.ts';
import { onUse } from './state/on-use.ts';

const plural = new Intl.PluralRules('ru');
const numbers = onUse(() => new Intl.NumberFormat('ru'));
const DAY_AND_TIME = { day: 'numeric', month: 'long', hour: '2-digit', minute: '2-digit' } as const;
const dayAndTime = dateFormat(DAY_AND_TIME);
const dateAndTime = dateFormat({ dateStyle: 'short', timeStyle: 'medium' });
const yearToTime = dateFormat({ ...DAY_AND_TIME, year: 'numeric' });
// The first list needs these, and creating the browser's own formatters takes too long.
const MONTHS = 'янв. февр. мар. апр. мая июн. июл. авг. сент. окт. нояб. дек.'.split(' ');
const twoDigits = (value: number) => String(value).padStart(2, '0');
const timeOfDay = (moment: Date) => `${twoDigits(moment.getHours())}:${twoDigits(moment.getMinutes())}`;
const dayAndMonth = (moment: Date) => `${moment.getDate()} ${MONTHS[moment.getMonth()]}`;

/** The number with the Russian plural form: 1 письмо, 3 письма, 5 писем. */
export function pluralRu(count: number, one: string, few: string, many: string): string {
  const forms: Partial<Record<Intl.LDMLPluralRule, string>> = { one, few };
  return `${count} ${forms[plural.select(count)] ?? many}`;
}

/** With separated thousands: 12 480. */
export const formatCount = (count: number): string =>
  count < 1000 ? String(count) : numbers().format(count);

/** The time for a date of today, otherwise day and month. */
export function formatListDate(date: string, now = new Date()): string {
  return format(date, (moment) =>
    moment.toDateString() === now.toDateString() ? timeOfDay(moment) : dayAndMonth(moment),
  );
}

export const formatDay = (date: string): string => format(date, dayAndMonth);

/** Day and time, with the year unless it is the current one. */
export function formatLetterDate(date: string, now = new Date()): string {
  return format(date, (moment) =>
    moment.getFullYear() === now.getFullYear() ? dayAndTime(moment) : yearToTime(moment),
  );
}

export const formatLocalDateTime = (date: string): string => format(date, dateAndTime);

/** Letters may have invalid dates, which are shown as an empty text. */
function format(date: string, write: (moment: Date) => string): string {
  const moment = new Date(date);
  return Number.isNaN(moment.getTime()) ? '' : write(moment);
}

export function formatAttachmentSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} Б`;
  if (bytes < 1_048_576) return `${Math.ceil(bytes / 1024)} КБ`;
  return `${(bytes / 1_048_576).toFixed(1)} МБ`;
}

/** Long names are shortened in the middle, so that the file extension stays visible. */
export function formatFilename(name: string): string {
  return name.length > 60 ? `${cutText(name, 36)}…${name.slice(-20).replace(/^[\udc00-\udfff]/, '')}` : name;
}

const oneDecimal = onUse(() => new Intl.NumberFormat('ru', { maximumFractionDigits: 1 }));
const BYTE_UNITS = ['Б', 'КБ', 'МБ', 'ГБ', 'ТБ', 'ПБ'];

/** The size of an archive or a disk, such as 1,5 ГБ. Null if it is unknown. */
export function formatByteSize(bytes: number | null): string {
  if (bytes === null) return 'Неизвестно';
  const unit = Math.min(Math.floor(Math.log2(Math.max(bytes, 1)) / 10), BYTE_UNITS.length - 1);
  return `${oneDecimal().format(bytes / 1024 ** unit)}\u00a0${BYTE_UNITS[unit]}`;
}

/** One or two letters for an avatar without an emoji. */
export function accountInitials(name: string): string {
  const words = name.trim().split(/\s+/).slice(0, 2);
  const initials = words.map((word) => [...word][0] ?? '').join('');
  return initials.toUpperCase() || 'M';
}
