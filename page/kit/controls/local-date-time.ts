/** The value of a date-and-time field; empty for an invalid date. */
export function toLocalDateTimeInput(date: Date): string {
  if (Number.isNaN(date.getTime())) return '';
  const two = (value: number) => String(value).padStart(2, '0');
  const day = [String(date.getFullYear()).padStart(4, '0'), two(date.getMonth() + 1), two(date.getDate())];
  return `${day.join('-')}T${two(date.getHours())}:${two(date.getMinutes())}`;
}

/**
 * The date of a field's value, invalid if that time doesn't exist. In the hour skipped by daylight saving, a time is
 * read back as another one.
 */
export function fromLocalDateTimeInput(text: string): Date {
  const time = new Date(text);
  return toLocalDateTimeInput(time) === text ? time : new Date(Number.NaN);
}
