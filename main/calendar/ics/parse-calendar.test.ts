/*
 * Builds small calendars from lines of text, passes them through parseCalendar and compares the
 * events, the number of skipped ones or the error with what is expected. The current time is
 * passed in and the local time zone is set before each test, because both decide the result: the
 * first places the import window, the second gives meaning to times without a zone. The cases go
 * from time zones and series to damaged files and files that are refused as a whole.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { MAX_ICS_BYTES } from './calendar-file.ts';
import { parseCalendar } from './parse-calendar.ts';

const zone = process.env.TZ;
// Times without a zone are read in the local one. With Moscow at UTC+3, ten o'clock becomes 07:00Z
// on any machine.
beforeEach(() => {
  process.env.TZ = 'Europe/Moscow';
});
afterEach(() => {
  process.env.TZ = zone ?? '';
});

/**
 * Dates of a series are imported from a week before this moment to half a year after it, so a
 * series in these tests must have dates between 2026-12-18 and 2027-06-23 to yield events.
 */
const NOW = new Date('2026-12-25T12:00:00+03:00');
/**
 * The empty last element gives the final line its line break.
 */
const calendar = (...lines: string[]) =>
  Buffer.from(['BEGIN:VCALENDAR', 'VERSION:2.0', ...lines, 'END:VCALENDAR', ''].join('\r\n'));
/**
 * Returns separate lines, so that a test can spread several events into one calendar or cut off
 * the END line.
 */
const event = (...lines: string[]) => ['BEGIN:VEVENT', ...lines, 'END:VEVENT'];
const read = (...lines: string[]) => parseCalendar(calendar(...lines), NOW);
const starts = async (...lines: string[]) => (await read(...lines)).events.map(({ start }) => start);

test.each([
  {
    name: 'a zone of Windows (Bishkek)',
    lines: [],
    tzid: 'Central Asia Standard Time',
    expected: '2027-01-15T04:00:00.000Z',
  },
  {
    name: 'a zone of the database',
    lines: [],
    tzid: 'America/New_York',
    expected: '2027-01-15T15:00:00.000Z',
  },
  {
    name: 'an abbreviation that the file explains',
    lines: [
      ...['BEGIN:VTIMEZONE', 'TZID:BST', 'BEGIN:STANDARD', 'DTSTART:19961027T020000'],
      ...['TZOFFSETFROM:+0100', 'TZOFFSETTO:+0000', 'END:STANDARD', 'END:VTIMEZONE'],
    ],
    tzid: 'BST',
    expected: '2027-01-15T10:00:00.000Z',
  },
  { name: 'no zone', lines: [], tzid: undefined, expected: '2027-01-15T07:00:00.000Z' },
  {
    name: 'a zone that only the file knows',
    lines: [
      ...['BEGIN:VTIMEZONE', 'TZID:Наше время', 'BEGIN:STANDARD', 'DTSTART:16010101T030000'],
      ...[
        'RRULE:FREQ=YEARLY;BYMINUTE=0;BYHOUR=3;BYDAY=-1SU;BYMONTH=10',
        'TZOFFSETFROM:+0200',
        'TZOFFSETTO:+0100  ',
        'END:STANDARD',
      ],
      ...['BEGIN:DAYLIGHT', 'DTSTART:16010101T020000', 'RRULE:FREQ=YEARLY;BYDAY=-1SU;BYMONTH=3'],
      ...['TZOFFSETFROM:+0100', 'TZOFFSETTO:+0200', 'END:DAYLIGHT', 'END:VTIMEZONE'],
    ],
    tzid: 'Наше время',
    expected: '2027-01-15T09:00:00.000Z',
  },
])('a meeting at ten is at ten in its own time zone: $name', async ({ lines, tzid, expected }) => {
  // Without a tzid the parameter is left out entirely, which makes this a local time.
  const dtstart = `DTSTART${tzid ? `;TZID=${tzid}` : ''}:20270115T100000`;
  expect(await starts(...lines, ...event('UID:1', dtstart, 'SUMMARY:Встреча'))).toEqual([expected]);
});

// Berlin changes its clocks on 2027-03-28, so ten o'clock is 09:00Z before that day and 08:00Z
// after it. The changes name their dates in UTC and must still match: 2027-03-29T08:00Z is the
// meeting at ten in summer time.
test('a weekly meeting keeps its hour when the clocks change, with deleted and moved dates applied', async () => {
  const start = 'DTSTART;TZID=Europe/Berlin:20260302T100000';
  const { events, series } = await read(
    ...event(
      'UID:1',
      start,
      'DTEND;TZID=Europe/Berlin:20260302T110000',
      'SUMMARY:Планёрка',
      ['RRULE:FREQ=WEEKLY;UNTIL=20270412', 'EXDATE;TZID=Europe/Berlin:20270322T100000'].join('\r\n'),
    ),
    ...event('UID:1', 'RECURRENCE-ID:20270329T080000Z', 'DTSTART:20270330T150000Z', 'SUMMARY:Перенесена'),
    ...event('UID:1', 'RECURRENCE-ID:20270315T090000Z', 'DTSTART:20270315T090000Z', 'STATUS:CANCELLED'),
  );
  expect(series).toBe(1);
  // The series starts in March 2026, so earlier dates inside the window are cut off here. Of the
  // Mondays from 8 March on, the 15th is cancelled, the 22nd excluded and the 29th moved. 12 April
  // stays, because an UNTIL without a time includes its whole day.
  expect(events.slice(-4).map(({ title, start: begins }) => `${title} ${begins}`)).toEqual([
    'Планёрка 2027-03-08T09:00:00.000Z',
    'Перенесена 2027-03-30T15:00:00.000Z',
    'Планёрка 2027-04-05T08:00:00.000Z',
    'Планёрка 2027-04-12T08:00:00.000Z',
  ]);
});

// The rule plans eight Mondays from 1 March to 19 April. The change of 15 March moves its date by
// one day to 14:00 in Berlin, and later dates follow: 5 April becomes 6 April, 12:00Z in summer
// time. The change of 29 March wins for its own date, although the range covers it too.
test('a change of one date and all later ones applies to all of them, in the time zone of the series', async () => {
  // The id starts with the parameters of RECURRENCE-ID, followed by a colon and the date.
  const change = (id: string, ...lines: string[]) => event('UID:1', `RECURRENCE-ID;${id}`, ...lines);
  const { events, skipped } = await read(
    ...event(
      'UID:1',
      'DTSTART;TZID=Europe/Berlin:20270301T100000',
      'DTEND;TZID=Europe/Berlin:20270301T110000',
      'SUMMARY:Планёрка',
      'RRULE:FREQ=WEEKLY;COUNT=8',
    ),
    ...change('TZID=Europe/Berlin:20270329T100000', 'DTSTART:20270329T120000Z', 'SUMMARY:Один раз'),
    ...change(
      'RANGE=THISANDFUTURE:20270315T090000Z',
      ...['DTSTART:20270316T130000Z', 'DTEND:20270316T133000Z', 'SUMMARY:Отчёт'],
    ),
    ...change(
      'RANGE=THISANDFUTURE;TZID=Europe/Berlin:20270412T100000',
      ...['DTSTART;TZID=Europe/Berlin:20270412T100000', 'STATUS:CANCELLED'],
    ),
  );
  // The single change has neither an end nor a duration, so its event ends when it starts.
  expect(
    events.map(({ title, start, end }) => `${title} ${start.slice(5, 16)} ${end.slice(11, 16)}`),
  ).toEqual([
    'Планёрка 03-01T09:00 10:00',
    'Планёрка 03-08T09:00 10:00',
    'Отчёт 03-16T13:00 13:30',
    'Отчёт 03-23T13:00 13:30',
    'Один раз 03-29T12:00 12:00',
    'Отчёт 04-06T12:00 12:30',
  ]);
  // The cancellation from 12 April on takes away two dates, the 12th and the 19th.
  expect(skipped).toBe(2);
  expect(new Set(events.map(({ sourceKey }) => sourceKey)).size).toBe(events.length);
});

// The night after the start is an hour shorter. From 09:00Z on 27 March, P1D ends at ten o'clock
// again, which is now 08:00Z, while PT24H ends at 09:00Z, eleven o'clock in Berlin. P1DT2H adds
// the day on the clock first and then two exact hours, giving 10:00Z. P2D has a rule with one
// date, so that the calculation for series is covered as well.
test('a duration in days ends at the same clock time, one in hours after exactly that time', async () => {
  const lasting = (duration: string, ...lines: string[]) =>
    event(`UID:${duration}`, 'DTSTART;TZID=Europe/Berlin:20270327T100000', `DURATION:${duration}`, ...lines);
  const { events } = await read(
    ...lasting('P1D'),
    ...lasting('P1W'),
    ...lasting('P1DT2H'),
    ...lasting('PT24H'),
    ...lasting('P2D', 'RRULE:FREQ=DAILY;COUNT=1'),
  );
  expect(events.map(({ end }) => end.slice(5, 16))).toEqual([
    ...['03-28T08:00', '04-03T08:00', '03-28T10:00', '03-28T09:00', '03-29T08:00'],
  ]);
});

// Read as Moscow time, the excluded date would be 07:00Z and match nothing. On the clock of the
// series it is 09:00Z, the meeting of 2 March.
test('a deleted date without a time zone uses the time zone of the series', async () => {
  const series = event(
    'UID:1',
    'DTSTART;TZID=Europe/Berlin:20270301T100000',
    'RRULE:FREQ=DAILY;COUNT=3',
    'EXDATE:20270302T100000',
  );
  expect(await starts(...series)).toEqual(['2027-03-01T09:00:00.000Z', '2027-03-03T09:00:00.000Z']);
});

// The 188 days are 7 before the current day, the day itself and 180 after it. That is below the
// limit of 200 dates, so the result isn't marked as limited. The last event covers 23 June, as the
// end of an all-day event is the day after it.
test('a daily series over many years is imported from a week ago to half a year ahead', async () => {
  const { events, limited } = await read(
    ...event('UID:1', 'DTSTART;VALUE=DATE:20040101', 'RRULE:FREQ=DAILY;COUNT=20000'),
  );
  expect([events.length, events[0]?.start, events.at(-1)?.end, limited]).toEqual([
    188,
    '2026-12-18',
    '2027-06-24',
    false,
  ]);
});

// Each bad event fails for a reason of its own, such as an end before the start, 30 February, or a
// change to a series that the file doesn't contain. The good event comes last, so it is found only
// if reading continues after all the failures.
test("an unreadable event doesn't affect the others", async () => {
  const good = event('UID:1', 'DTSTART;VALUE=DATE:20270101');
  const bad = [
    event('UID:2', 'DTSTART:20270101T100000Z', 'RRULE:FREQ=SOMETIMES'),
    event('UID:3', 'DTSTART:20270101T100000Z', 'RRULE:FREQ=DAILY;BYHOUR=9'),
    event('UID:4', 'DTSTART;TZID=Nowhere:20270101T100000'),
    event('UID:5', 'DTSTART:20270101T100000Z', 'DTEND:20260101T100000Z'),
    event('UID:6', 'DTSTART:20270101T100000Z', 'STATUS:CANCELLED'),
    event('UID:7', 'DTSTART:20270101T100000Z', 'RRULE:FREQ=YEARLY;BYMONTH=2;BYMONTHDAY=30'),
    event('UID:8', 'DTSTART:20270101T100000Z', 'RECURRENCE-ID:20270101T100000Z'),
    event('UID:9', 'SUMMARY:без даты'),
  ];
  const { events, skipped } = await read(...bad.flat(), ...good);
  expect(events).toMatchObject([{ title: 'Событие без названия', start: '2027-01-01', end: '2027-01-02' }]);
  expect(skipped).toBe(bad.length);
});

// A changed date gives up its planned time even if the new one can't be read, so 3 and 4 March are
// missing and count as skipped instead of appearing at the old hour. The exclusion of 5 March
// applies despite its unknown zone and isn't counted.
test('a date moved to an unknown time zone is skipped without losing the rest of the series', async () => {
  const { events, skipped } = await read(
    ...event(
      'UID:1',
      'DTSTART;TZID=Europe/Berlin:20270301T100000',
      ['RRULE:FREQ=DAILY;COUNT=5', 'EXDATE;TZID=Customized Time Zone:20270305T100000'].join('\r\n'),
    ),
    ...event(
      'UID:1',
      'RECURRENCE-ID;TZID=Customized Time Zone:20270303T100000',
      'DTSTART;TZID=Customized Time Zone:20270303T150000',
    ),
    ...event('UID:1', 'RECURRENCE-ID:20270304T090000Z', 'SUMMARY:без даты'),
  );
  expect(events.map(({ start }) => start.slice(5, 13))).toEqual(['03-01T09', '03-02T09']);
  expect(skipped).toBe(2);
});

// The first event has a date without VALUE=DATE, both use lower case, and the second continues its
// description on a line without the leading space. That line is kept as a new line of the text,
// while the empty one before it is dropped.
test('slightly incorrect files of other programs are imported', async () => {
  const { events } = await read(
    ...event('UID:1', 'DTSTART:20270101', 'rrule:freq=daily;count=2', 'SUMMARY:Отпуск'),
    ...event('UID:2', 'dtstart:20270101t100000z', 'DESCRIPTION:Вход со двора', '', 'Код 12', 'SUMMARY:Гости'),
  );
  expect(events.map(({ title, start, description }) => `${title} ${start} ${description}`)).toEqual([
    'Отпуск 2027-01-01 ',
    'Отпуск 2027-01-02 ',
    'Гости 2027-01-01T10:00:00.000Z Вход со двора\nКод 12',
  ]);
});

test('a long line may be broken within a character', async () => {
  const whole = calendar(...event('UID:1', 'DTSTART;VALUE=DATE:20270101', 'SUMMARY:Ёлка'));
  // The letter takes two bytes in UTF-8 and indexOf counts bytes, so this position lies between
  // them. Neither half is valid alone, and the file decodes only after the fold is removed.
  const within = whole.indexOf('Ё') + 1;
  const broken = Buffer.concat([whole.subarray(0, within), Buffer.from('\r\n '), whole.subarray(within)]);
  expect((await parseCalendar(broken, NOW)).events).toMatchObject([{ title: 'Ёлка' }]);
});

// The series covers 4 to 9 January. Midnight in a named zone keeps its written day, while a time
// in UTC is rounded to the nearest midnight: 21:00Z on the 5th means the 6th, and 05:00Z on the
// 7th means the 7th. With the 5th also excluded and the 8th moved, only the 4th and the 9th remain
// in place.
test('moved and deleted days of an all-day series may be given as midnight', async () => {
  // The end is the day after, calculated on the digits of the date, so the day given must not be
  // the last of its month.
  const moved = (id: string, day: string) =>
    event(
      'UID:1',
      id,
      `DTSTART;VALUE=DATE:${day}`,
      `DTEND;VALUE=DATE:${Number(day) + 1}`,
      'SUMMARY:Перенесён',
    );
  const { events } = await read(
    ...event(
      'UID:1',
      'DTSTART;VALUE=DATE:20270104',
      'RRULE:FREQ=DAILY;COUNT=6',
      [
        'EXDATE;TZID=Russian Standard Time:20270105T000000',
        // Midnight in Moscow and in New York.
        'EXDATE:20270105T210000Z',
        'EXDATE:20270107T050000Z',
      ].join('\r\n'),
    ),
    ...moved('RECURRENCE-ID;TZID=Europe/Moscow:20270108T000000', '20270120'),
  );
  expect(events.map(({ title, start }) => `${title} ${start}`)).toEqual([
    'Событие без названия 2027-01-04',
    'Событие без названия 2027-01-09',
    'Перенесён 2027-01-20',
  ]);
});

test("empty or damaged lines around an event don't prevent its import", async () => {
  const zone = ['BEGIN:VTIMEZONE', 'TZID:Наше время', 'BEGIN:STANDARD', 'DTSTART:16010101T000000'];
  const offsets = ['TZOFFSETFROM:+0200', 'TZOFFSETTO:+0200', 'END:STANDARD', 'END:VTIMEZONE'];
  // An unclosed quote, a parameter without a name, an alarm without END and a property without a
  // value all stand inside the second event, after its useful lines.
  const damaged = ['ATTENDEE;CN="Анна:mailto:anna@example.org', 'COLOR;:red', 'BEGIN:VALARM', 'TRIGGER'];
  const { events, skipped } = await read(
    'Это не строка календаря',
    ...zone,
    ...offsets,
    'BEGIN:VALARM',
    ...event('UID:1', 'DTSTART;VALUE=DATE:20270101', 'RRULE:', 'EXDATE:', 'SUMMARY:Новый год'),
    ...event('UID:2', 'DTSTART;TZID=Наше время:20270115T100000', 'SUMMARY:Встреча', ...damaged),
    // An event without END.
    ...event('UID:3', 'DTSTART;VALUE=DATE:20270116', 'SUMMARY:Отгул').slice(0, -1),
    ...event('UID:4', 'DTSTART;VALUE=DATE:20270117', 'SUMMARY:Гости'),
  );
  expect(events.map(({ title, start }) => `${title} ${start}`)).toEqual([
    'Новый год 2027-01-01',
    'Встреча 2027-01-15T08:00:00.000Z',
    'Отгул 2027-01-16',
    'Гости 2027-01-17',
  ]);
  expect(skipped).toBe(0);
});

// No year has a 30 February, so the count of 9999 is never used up and can't end the search. With
// the last event the file holds 500, the most that is accepted. Nothing here measures the time:
// slowness shows only through the time limit of the test runner.
test('a file with rules spanning centuries is read quickly', async () => {
  const endless = Array.from({ length: 499 }, (_, index) =>
    event(`UID:${index}`, 'DTSTART:00010101T100000Z', 'RRULE:FREQ=YEARLY;COUNT=9999;BYMONTHDAY=30;BYMONTH=2'),
  );
  const { events, skipped } = await read(...endless.flat(), ...event('UID:1', 'DTSTART;VALUE=DATE:20270101'));
  expect([events.length, skipped]).toEqual([1, 499]);
});

test('a time zone defined in the file uses the clock change rule of each year', async () => {
  const kind = (name: string, start: string, rule: string, from: string, to: string) => [
    ...[`BEGIN:${name}`, `DTSTART:${start}`, `RRULE:FREQ=YEARLY;${rule}`],
    ...[`TZOFFSETFROM:${from}`, `TZOFFSETTO:${to}`, `END:${name}`],
  ];
  const zone = [
    ...['BEGIN:VTIMEZONE', 'TZID:Город'],
    ...kind('DAYLIGHT', '20000402T020000', 'BYMONTH=4;BYDAY=1SU;UNTIL=20060402T070000Z', '-0500', '-0400'),
    ...kind('STANDARD', '20001029T020000', 'BYMONTH=10;BYDAY=-1SU;UNTIL=20061029T060000Z', '-0400', '-0500'),
    ...kind('DAYLIGHT', '20070311T020000', 'BYMONTH=3;BYDAY=2SU', '-0500', '-0400'),
    ...kind('STANDARD', '20071104T020000', 'BYMONTH=11;BYDAY=1SU', '-0400', '-0500'),
    'END:VTIMEZONE',
  ];
  // The two pairs of rules differ at the end of October. On 30 October 2006 winter time has begun
  // under the older pair, so ten o'clock is 15:00Z. On the same day in 2026 summer time lasts
  // until 1 November, which gives 14:00Z. In 2027 the clocks change on 14 March, between the last
  // two times.
  const times = [
    '20061030T100000',
    '20261030T100000',
    '20261102T100000',
    '20270313T100000',
    '20270315T100000',
  ];
  const meetings = times.flatMap((time) => event(`UID:${time}`, `DTSTART;TZID=Город:${time}`));
  expect((await starts(...zone, ...meetings)).map((start) => start.slice(11, 13))).toEqual([
    ...['15', '14', '15', '15', '14'],
  ]);
});

// A week later the window starts on 25 December and the first date drops out. The other two must
// keep their keys, so a key can't depend on the position of a date in the import.
test('an event keeps its key in every import, and each date of a series has its own', async () => {
  const series = event('UID:1', 'DTSTART:20261224T100000Z', 'RRULE:FREQ=DAILY;COUNT=3');
  const keys = async (now: string) =>
    (await parseCalendar(calendar(...series), new Date(now))).events.map(({ sourceKey }) => sourceKey);
  const now = await keys('2026-12-25');
  expect(new Set(now).size).toBe(3);
  expect(await keys('2027-01-01')).toEqual(now.slice(1));
});

// The order of the checks decides the message. The oversized content is no calendar either, but
// its size is tested first. Events are counted by their BEGIN lines, so 501 of them suffice
// without any END. The reply passes the checks on the text and is refused afterwards.
test.each([
  { content: Buffer.alloc(MAX_ICS_BYTES + 1, 32), message: 'Файл календаря превышает 512 КБ.' },
  {
    content: Buffer.from('\ufeffBEGIN:VCALENDAR', 'utf16le'),
    message: 'Файл календаря должен быть в UTF-8.',
  },
  { content: Buffer.from('Привет'), message: 'Выберите файл iCalendar (.ics).' },
  { content: calendar(), message: 'В файле .ics нет событий.' },
  { content: calendar(...Array(501).fill('BEGIN:VEVENT')), message: 'может быть до 500 событий' },
  { content: calendar('METHOD:REPLY', ...event('UID:1')), message: 'отмену или ответ на приглашение' },
])('an unusable file is refused: $message', async ({ content, message }) => {
  // A string given to toThrow only has to occur in the message, so part of the text is enough.
  await expect(parseCalendar(content, NOW)).rejects.toThrow(message);
});
