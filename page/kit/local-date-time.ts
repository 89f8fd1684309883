/** What a date-and-time field holds; empty for a date that is none. */
export function toLocalDateTimeInput(date: Date): string {
  if (Number.isNaN(date.getTime())) return '';
  const two = (value: number) => String(value).padStart(2, '0');
  const day = [String(date.getFullYear()).padStart(4, '0'), two(date.getMonth() + 1), two(date.getDate())];
  return `${day.join('-')}T${two(date.getHours())}:${two(date.getMinutes())}`;
}

/**
 * The time that a date-and-time field holds; no valid date where there is no such time. In the hour that the clock leaves
 * out, a time reads back as another one.
 */
export function fromLocalDateTimeInput(text: string): Date {
  const time = new Date(text);
  return toLocalDateTimeInput(time) === text ? time : new Date(Number.NaN);
}
