import type { Letter } from './letter.ts';
import { anna } from './people.ts';

const HOUR = 3_600_000;
const stamp = (date: Date) => date.toISOString().replace(/[-:]|\.\d+/g, '');

/** Returns an invitation to a meeting of one hour, as calendar programs send it. */
export function invitationText(
  { title, place, inDays, hour }: NonNullable<Letter['invitation']>,
  { from, to = [anna] }: Letter,
  now: Date,
): string {
  const start = new Date(now);
  start.setDate(start.getDate() + inDays);
  start.setHours(hour, 0, 0, 0);
  const guests = to.map(
    ({ name, address }) => `ATTENDEE;CN="${name}";PARTSTAT=NEEDS-ACTION;RSVP=TRUE:mailto:${address}`,
  );
  return [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Sample//Calendar//RU',
    'METHOD:REQUEST',
    'BEGIN:VEVENT',
    `UID:${start.getTime()}@${from.address.split('@')[1]}`,
    `DTSTAMP:${stamp(now)}`,
    `DTSTART:${stamp(start)}`,
    `DTEND:${stamp(new Date(start.getTime() + HOUR))}`,
    `SUMMARY:${title}`,
    `LOCATION:${place}`,
    `ORGANIZER;CN="${from.name}":mailto:${from.address}`,
    ...guests,
    'END:VEVENT',
    'END:VCALENDAR',
    '',
  ].join('\r\n');
}
