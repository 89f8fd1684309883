import { onUse } from './state/on-use.ts';

/**
 * Writes moments in Russian and in the present time zone. A formatter keeps the zone in which it was made, while its user
 * travels; so it always writes UTC, and gets the local time as if it were that.
 */
export function dateFormat(options: Intl.DateTimeFormatOptions): (moment: Date) => string {
  const formatter = onUse(() => new Intl.DateTimeFormat('ru', { ...options, timeZone: 'UTC' }));
  return (moment) => formatter().format(moment.getTime() - moment.getTimezoneOffset() * 60_000);
}
