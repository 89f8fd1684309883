import { localDay } from '../../main/calendar/calendar-events.ts';
import { annaAtHome, coach, gleb, ilya, zhanna } from '../sample-mail/people.ts';
import type { GoogleCalendars, NewEvent } from './calendar-store.ts';

/** Adds calendars with some events before and after now. */
export function fillWithSampleEvents(calendars: GoogleCalendars, now = new Date()) {
  const moment = (inDays: number, hour: number) =>
    new Date(now.getFullYear(), now.getMonth(), now.getDate() + inDays, hour);
  const timed = (inDays: number, hour: number, hours: number): Pick<NewEvent, 'start' | 'end'> => ({
    start: { dateTime: moment(inDays, hour).toISOString() },
    end: { dateTime: moment(inDays, hour + hours).toISOString() },
  });
  const wholeDays = (first: number, count: number): Pick<NewEvent, 'start' | 'end'> => ({
    start: { date: localDay(moment(first, 12)) },
    end: { date: localDay(moment(first + count, 12)) },
  });

  const { primary: own } = calendars;
  calendars.addEvent(own, { summary: 'Карелия', location: 'Петрозаводск', ...wholeDays(12, 4) });
  calendars.addEvent(own, { summary: 'День рождения мамы', ...wholeDays(-3, 1) });
  calendars.addEvent(own, {
    summary: 'Сантехник и маляр',
    description: 'Показать <b>пятно на потолке</b> &amp; забрать ключ у Сергея Павловича.',
    ...timed(2, 10, 2),
  });
  calendars.addEvent(own, {
    summary: 'Кино под открытым небом',
    location: 'Двор дома 14',
    ...timed(5, 21, 3),
    organizer: { email: ilya.address },
    attendees: [
      { email: ilya.address, responseStatus: 'accepted' },
      { email: annaAtHome.address, responseStatus: 'needsAction' },
    ],
  });
  const swimming = timed(-13, 19, 1);
  const starts = Array.from({ length: 8 }, (_, week) => timed(-13 + 7 * week, 19, 1).start.dateTime ?? '');
  calendars.addSeries(
    own,
    {
      summary: 'Бассейн',
      recurrence: ['RRULE:FREQ=WEEKLY;COUNT=8'],
      organizer: { email: coach.address },
      ...swimming,
    },
    starts,
  );

  const work = calendars.addCalendar({ summary: 'Выставка «Северный свет»', accessRole: 'writer' });
  calendars.addEvent(work, { summary: 'Монтаж', ...wholeDays(6, 3), organizer: { email: gleb.address } });
  calendars.addEvent(work, { summary: 'Открытие', location: 'Круглый зал', ...timed(10, 18, 4) });
  calendars.addEvent(work, {
    summary: 'Смета по строкам',
    ...timed(1, 15, 1),
    organizer: { email: zhanna.address },
  });
  const holidays = calendars.addCalendar({ summary: 'Праздники города', accessRole: 'reader' });
  calendars.addEvent(holidays, { summary: 'День города', ...wholeDays(8, 1) });
}
