import { expect, test, vi } from 'vitest';
import { endAfterStart, fromEventForm, newEventForm, toEventForm, withAllDay } from './event-form.ts';
import { agendaSortKey, formatEventTimeRange } from './event-time.ts';

const texts = { title: 'Встреча', location: '', description: '' };
const at = (local: string) => new Date(local).toISOString();
const timed = (start: string, end: string) => ({ ...texts, allDay: false, start: at(start), end: at(end) });
const allDay = (start: string, end: string) => ({ ...texts, allDay: true, start, end });

test('a new event starts at the next quarter of an hour, in another month on the first at noon', () => {
  vi.useFakeTimers({ now: new Date('2026-03-31T22:50:10') });
  expect(newEventForm('2026-03')).toMatchObject({ start: '2026-03-31T23:00:00', end: '2026-04-01T00:00:00' });
  vi.setSystemTime(new Date('2026-03-05T10:00:10'));
  expect(newEventForm('2026-03').start).toBe('2026-03-05T10:00:00');
  expect(newEventForm('2026-04')).toMatchObject({ start: '2026-04-01T12:00:00', end: '2026-04-01T13:00:00' });
  vi.useRealTimers();
});

test('the editor shows the last day of an event and stores only changed values', () => {
  const days = allDay('2026-03-01', '2026-03-03');
  const form = toEventForm(days);
  expect(form.end).toBe('2026-03-02');
  expect(fromEventForm(form)).toEqual(days);
  expect(fromEventForm({ ...form, end: '2026-03-31' }, days).end).toBe('2026-04-01');
  expect(withAllDay(form, false)).toMatchObject({ start: '2026-03-01T09:00:00', end: '2026-03-02T10:00:00' });

  // The fields don't show fractions of a second, but editing the title must keep them.
  const meeting = {
    ...texts,
    allDay: false,
    start: '2026-03-05T10:00:00.500Z',
    end: '2026-03-05T11:00:00.500Z',
  };
  const renamed = fromEventForm({ ...toEventForm(meeting), title: 'Обед' }, meeting);
  expect(renamed).toEqual({ ...meeting, title: 'Обед' });
  expect(() => fromEventForm({ ...toEventForm(meeting), start: '' }, meeting)).toThrow('местное время');
});

const evening = { allDay: false, start: '2026-03-05T23:30:00', end: '2026-03-06T00:30:00' };
const trip = { allDay: true, start: '2026-03-01', end: '2026-03-03' };
test.each([
  { time: evening, start: '2026-03-07T10:00', end: '2026-03-07T11:00:00' },
  { time: evening, start: '2026-02-05T23:30', end: '2026-02-06T00:30:00' },
  { time: evening, start: '', end: evening.end },
  { time: trip, start: '2026-03-30', end: '2026-04-01' },
  { time: { ...trip, hasOwnEnd: true }, start: '2026-02-20', end: trip.end },
  { time: { ...trip, hasOwnEnd: true }, start: '2026-03-04', end: '2026-03-06' },
])('an event of $time that starts at "$start" ends at $end', ({ time, start, end }) => {
  expect(endAfterStart({ hasOwnEnd: false, ...time }, start)).toBe(end);
});

test.each([
  [allDay('2026-03-05', '2026-03-06'), 'Весь день'],
  [allDay('2026-03-05', '2026-03-08'), 'Весь день · до сб, 7 марта'],
  [timed('2026-03-05T10:00', '2026-03-05T10:00'), '10:00'],
  [timed('2026-03-05T10:00', '2026-03-05T11:30'), '10:00–11:30'],
  [timed('2026-03-05T23:00', '2026-03-06T01:00'), '23:00 — пт, 6 марта, 01:00'],
])('the time of an event is shown as "$1"', (event, text) => {
  expect(formatEventTimeRange(event)).toBe(text);
});

test('all-day events come first', () => {
  expect(
    agendaSortKey(allDay('2026-03-05', '2026-03-06')) <
      agendaSortKey(timed('2026-03-05T00:00', '2026-03-05T01:00')),
  ).toBe(true);
});
