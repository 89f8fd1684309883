/*
 * Runs the calendar against a real vault file in a temporary folder and a fake shared calendar in
 * memory. The tests steer it through the variables below: `signedInAs` switches between local and
 * shared storage in the middle of a test, `sharedEvents` is what the sync service holds, and
 * `isOffline` makes the service fail. Most of the tests import small invitations whose sending day
 * serves as their version, then check the counts that the import returns and what the month lists.
 * Steps within a test build on each other, so their order matters.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { createSecretsInMemory } from '../../tests/secrets-in-memory.ts';
import { createVault } from '../accounts/vault.ts';
import { createCalendar } from './calendar.ts';
import type { SharedCalendarHandle, StoredEvent } from './stored-event.ts';

let folder: string;
let file: string;
/**
 * Undefined means signed out. The fake service reads it at every call, so a change takes effect at
 * once, without a new calendar.
 */
let signedInAs: { userId: string; email: string } | undefined;
/**
 * Tests may fill or inspect this list directly, past the checks that the calendar makes when
 * saving.
 */
let sharedEvents: StoredEvent[];
/**
 * Affects `open` but not `lastKnown`, so known events stay available.
 */
let isOffline: boolean;
let calendar: ReturnType<typeof createCalendar>;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'calendar-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  // Only the path is set here. The test that opens a file through the dialog writes it first.
  file = join(folder, 'события.ics');
  signedInAs = undefined;
  sharedEvents = [];
  isOffline = false;
  calendar = createCalendar({
    vault: createVault({ path: join(folder, 'calendar.vault'), secrets: createSecretsInMemory() }),
    dialogs: { open: async () => [file], save: async () => undefined },
    shared: {
      async open() {
        if (isOffline) throw new Error('Нет связи');
        return signedInAs && handleOf(signedInAs);
      },
      lastKnown: async () => signedInAs && handleOf(signedInAs),
    },
    // Imports report the next event from this moment on, so the date must lie just before the
    // dates used in the tests.
    now: () => new Date('2026-12-25T12:00:00Z'),
  });
});

/**
 * Hands out a copy, because an import edits the list in place. Without the copy, changes would
 * show up in `sharedEvents` even if the calendar forgot to save them.
 */
const handleOf = (user: { userId: string; email: string }): SharedCalendarHandle => ({
  ...user,
  events: structuredClone(sharedEvents),
  // Replaces the whole list, as there is no merging of single events. Copying again keeps later
  // edits by the calendar out of the saved state.
  async save(events) {
    sharedEvents = structuredClone([...events]);
  },
});
const event = (title: string, day = '2026-12-30') => ({
  title,
  start: `${day}T10:00:00.000Z`,
  end: `${day}T11:00:00.000Z`,
  allDay: false,
  location: '',
  description: '',
});
/**
 * Marks shared events, so that a test can tell which of two versions is listed.
 */
const titles = async () =>
  (await calendar.api.listCalendarEvents({ month: '2026-12' })).map(({ title, sharedCalendar }) =>
    sharedCalendar ? `${title} (общее)` : title,
  );
const user = { userId: 'u1', email: 'anna@example.org' };

test('without a sync account, events are created, changed and deleted on this computer', async () => {
  expect(await titles()).toEqual([]);
  const { id } = await calendar.api.saveCalendarEvent(event('Встреча'));
  await calendar.api.saveCalendarEvent({
    ...event(' Весь день '),
    allDay: true,
    start: '2026-12-30',
    end: '2026-12-31',
  });
  // With an `id`, saving changes the existing event instead of creating another.
  await calendar.api.saveCalendarEvent({ ...event('Обед'), id });
  // The all-day event comes first although it was created second: its sort key is
  // `2026-12-30T00:00`, while the key of the timed one continues with its full start after the
  // same day. The spaces around its title are gone.
  expect(await titles()).toEqual(['Весь день', 'Обед']);
  await calendar.api.deleteCalendarEvent(id);
  expect(await titles()).toEqual(['Весь день']);
  await expect(calendar.api.deleteCalendarEvent(id)).rejects.toThrow('Событие календаря уже удалено.');
  await expect(calendar.api.saveCalendarEvent({ ...event('Нет'), id })).rejects.toThrow('не найдено');
});

test('an event edited after copying it to the shared calendar is still shown', async () => {
  const { id } = await calendar.api.saveCalendarEvent(event('Встреча'));
  signedInAs = user;
  const preview = await calendar.api.previewCalendarCopy();
  expect(preview).toEqual({ ...user, eventCount: 1 });
  expect(await calendar.api.copyLocalCalendar(preview)).toEqual({ copied: 1, skipped: 0 });
  // The local event still exists, but its unchanged copy stands for both, so it is listed once.
  expect(await titles()).toEqual(['Встреча (общее)']);

  signedInAs = undefined;
  // Signed out, the same `id` reaches the local original and leaves the shared copy as it was.
  await calendar.api.saveCalendarEvent({ ...event('Встреча у Анны'), id });
  signedInAs = user;
  // Now the two differ, and the local edit is listed in place of the older copy.
  expect(await titles()).toEqual(['Встреча у Анны']);
  const again = await calendar.api.previewCalendarCopy();
  expect(await calendar.api.copyLocalCalendar(again)).toEqual({ copied: 1, skipped: 0 });
  // Copying the edit doesn't overwrite the first copy, which may have been changed by others. Both
  // are now in the shared calendar.
  expect(await titles()).toEqual(['Встреча (общее)', 'Встреча у Анны (общее)']);
  // The earlier answer is still valid, as user and count are the same, but there is nothing new to
  // copy.
  expect(await calendar.api.copyLocalCalendar(again)).toEqual({ copied: 0, skipped: 0 });

  signedInAs = undefined;
  await calendar.api.saveCalendarEvent({ ...event('Встреча у Глеба'), id });
  signedInAs = user;
  // Removes the local event and the first copy together. The second copy is an event of its own
  // and stays.
  await calendar.api.deleteCalendarEvent(id);
  expect(await titles()).toEqual(['Встреча у Анны (общее)']);
});

test('copying to the shared calendar is refused if the user or the events have changed since the question', async () => {
  await calendar.api.saveCalendarEvent(event('Встреча'));
  await expect(calendar.api.previewCalendarCopy()).rejects.toThrow('Войдите в Velmora Sync');
  signedInAs = user;
  // The defaults match the present state, so each call below differs from it in one point.
  const copy = (change: object) => calendar.api.copyLocalCalendar({ ...user, eventCount: 1, ...change });
  await expect(copy({ userId: 'u2' })).rejects.toThrow('Аккаунт Velmora Sync сменился.');
  await expect(copy({ eventCount: 0 })).rejects.toThrow('Список локальных событий изменился.');
  // Refused copies must not have saved anything, not even a part.
  expect(sharedEvents).toEqual([]);
});

test('a calendar file is imported only once and shows its next event', async () => {
  // The dates are out of order on purpose: one has passed, and the nearest coming one stands last.
  const lines = ['20261201', '20261228', '20261226'].flatMap((day) => [
    'BEGIN:VEVENT',
    `UID:${day}`,
    `DTSTART;VALUE=DATE:${day}`,
    'END:VEVENT',
  ]);
  await writeFile(file, ['BEGIN:VCALENDAR', ...lines, 'END:VCALENDAR'].join('\n'));
  const result = { skipped: 0, series: 0, limited: false };
  // The first of December is before the fixed clock, and the 26th comes before the 28th, so the
  // 26th is reported.
  expect(await calendar.api.importCalendarFile()).toEqual({
    ...result,
    added: 3,
    duplicates: 0,
    firstStart: '2026-12-26',
  });
  // Nothing was added, so there is no next event to report: `toEqual` treats an undefined
  // `firstStart` like a missing one.
  expect(await calendar.api.importCalendarFile()).toEqual({ ...result, added: 0, duplicates: 3 });
});

// Follows one single meeting and one daily series through many versions. Numbers such as 20 or 21
// are the day in December on which an invitation was sent.
test("a later invitation updates the meeting and keeps the user's own changes", async () => {
  const meeting = (sent: number, uid: string, ...lines: string[]) => [
    ...['BEGIN:VEVENT', `UID:${uid}`, `DTSTAMP:202612${sent}T080000Z`, ...lines, 'END:VEVENT'],
  ];
  const open = async (...meetings: string[][]) => {
    const content = ['BEGIN:VCALENDAR', ...meetings.flat(), 'END:VCALENDAR'].join('\n');
    const { added, duplicates, skipped, firstStart } = await calendar.importBuffer(Buffer.from(content));
    // In order: added, duplicates, skipped, and the next start cut to month, day and hour, such as
    // `12-28T10`.
    return [added, duplicates, skipped, firstStart?.slice(5, 13)];
  };
  const days = async () =>
    (await calendar.api.listCalendarEvents({ month: '2026-12' })).map(
      ({ title, start }) => `${title} ${start.slice(8, 13)}`,
    );
  const single = (sent: number, time: string) =>
    meeting(sent, 'single', `DTSTART:202612${time}0000Z`, 'SUMMARY:Врач');
  const series = (sent: number, start: string, ...changes: string[][]) => [
    ...meeting(sent, 'series', `DTSTART:202612${start}0000Z`, 'RRULE:FREQ=DAILY;COUNT=3', 'SUMMARY:Отчёт'),
    ...changes.flat(),
  ];
  // `from` names the date by its start in the series, and `to` is its new start. With `range`, the
  // change applies to more than this date.
  const movedDate = (sent: number, from: string, to: string, range = '') =>
    meeting(
      sent,
      'series',
      `RECURRENCE-ID${range}:202612${from}0000Z`,
      `DTSTART:202612${to}0000Z`,
      'SUMMARY:Отчёт',
    );

  expect(await open(single(20, '28T10'))).toEqual([1, 0, 0, '12-28T10']);
  expect(await open(single(21, '29T15'))).toEqual([1, 0, 0, '12-29T15']);
  // The version of the 20th is older than the stored one of the 21st, so the meeting doesn't move
  // back.
  expect(await open(single(20, '28T10'))).toEqual([0, 1, 0, undefined]);
  expect(await days()).toEqual(['Врач 29T15']);
  // Counts go by meeting, not by version. The first entry is already stored and the other two
  // replace it in turn, which makes one addition and 3 − 1 = 2 duplicates.
  expect(await open(single(21, '29T15'), single(22, '28T10'), single(23, '29T15'))).toEqual([
    1,
    2,
    0,
    '12-29T15',
  ]);

  // Sent before the last version, but imported after it.
  expect(await open(single(25, '29T15'))).toEqual([0, 1, 0, undefined]);
  // The import before this changed no content and counted as a duplicate, yet it raised the stored
  // version to the 25th. Had it been ignored, the stored version would still be the 23rd, and this
  // one of the 24th would win.
  expect(await open(single(24, '28T10'))).toEqual([0, 1, 0, undefined]);

  // A change of one date means nothing without its series, so it is skipped.
  expect(await open(movedDate(20, '27T10', '27T18'))).toEqual([0, 0, 1, undefined]);
  expect(await open(series(20, '26T10'))).toEqual([3, 0, 0, '12-26T10']);
  // Now that the series is stored, the same kind of change finds its date. It no longer counts as
  // skipped.
  expect(await open(movedDate(21, '27T10', '27T18'))).toEqual([1, 0, 0, '12-27T18']);
  // A change of all later dates can't be applied to one date only, so it is skipped.
  expect(await open(movedDate(21, '26T10', '26T20', ';RANGE=THISANDFUTURE'))).toEqual([0, 0, 1, undefined]);
  expect(await days()).toEqual(['Отчёт 26T10', 'Отчёт 27T18', 'Отчёт 28T10', 'Врач 29T15']);
  // The new version of the whole series is later than the change of the 27th, so that date follows
  // the series again and loses its 18 o'clock.
  expect(await open(series(22, '26T12'))).toEqual([3, 0, 0, '12-26T12']);
  expect(await open(series(21, '26T10'))).toEqual([0, 3, 0, undefined]);
  expect(await days()).toEqual(['Отчёт 26T12', 'Отчёт 27T12', 'Отчёт 28T12', 'Врач 29T15']);

  const [first, , , doctor] = await calendar.api.listCalendarEvents({ month: '2026-12' });
  if (!first || !doctor) throw new Error('An event is missing.');
  // The user changes only the title here and only the place below. Later versions may then still
  // change the time of both.
  await calendar.api.saveCalendarEvent({ ...doctor, title: 'Врач с Анной' });
  await calendar.api.saveCalendarEvent({ ...first, location: 'У меня' });
  // One file with a later version of both: the meeting and three dates of the series make four.
  expect(await open(single(26, '30T09'), series(23, '26T14'))).toEqual([4, 0, 0, '12-26T14']);
  expect(await days()).toEqual(['Отчёт 26T14', 'Отчёт 27T14', 'Отчёт 28T14', 'Врач с Анной 30T09']);
  const [moved] = await calendar.api.listCalendarEvents({ month: '2026-12' });
  // The `id` has to survive the update, or whatever refers to the event would lose it.
  expect(moved).toMatchObject({ id: first.id, location: 'У меня' });

  // A deleted date stays deleted, and the organiser's new place counts.
  await calendar.api.deleteCalendarEvent(moved?.id ?? '');
  // Puts the place before the closing `END:VEVENT`.
  const elsewhere = series(24, '26T14').toSpliced(-1, 0, 'LOCATION:Зал');
  // The deleted 26th counts as a duplicate, and the two remaining dates get the new place.
  expect(await open(elsewhere)).toEqual([2, 1, 0, '12-27T14']);
  // The place is missing again, which is a change too, so the same two dates are updated once
  // more.
  expect(await open(series(25, '26T14'))).toEqual([2, 1, 0, '12-27T14']);
  expect(await days()).toEqual(['Отчёт 27T14', 'Отчёт 28T14', 'Врач с Анной 30T09']);

  // The note on a date that the organiser cancels doesn't move to the date that he adds.
  const [, last] = await calendar.api.listCalendarEvents({ month: '2026-12' });
  if (!last) throw new Error('An event is missing.');
  await calendar.api.saveCalendarEvent({ ...last, description: 'Взять отчёт' });
  // Four days from the 26th without the 28th: the file has the 26th, 27th and 29th.
  const lines = ['DTSTART:20261226T140000Z', 'RRULE:FREQ=DAILY;COUNT=4', 'EXDATE:20261228T140000Z'];
  const latest = invitation(26, 'UID:series', ...lines, 'SUMMARY:Отчёт');
  await calendar.importBuffer(latest);
  const notes = async () =>
    (await calendar.api.listCalendarEvents({ month: '2026-12' })).map(
      ({ start, description }) => start.slice(8, 10) + description,
    );
  // The 26th stays deleted. The cancelled 28th remains because the user has written on it, and the
  // new 29th has no note.
  expect(await notes()).toEqual(['27', '28Взять отчёт', '29', '30']);
  // Whoever opens the same invitation again wants the deleted date back.
  expect(await calendar.importBuffer(latest)).toMatchObject({ added: 1, duplicates: 2 });
  expect(await notes()).toEqual(['26', '27', '28Взять отчёт', '29', '30']);
});

/**
 * Wraps one event in a calendar. Callers add its UID themselves and can close it and begin another
 * within `lines`. The test above may use this constant because tests run after the whole module
 * has been evaluated.
 */
const invitation = (sent: number, ...lines: string[]) =>
  Buffer.from(
    [
      'BEGIN:VCALENDAR',
      'BEGIN:VEVENT',
      `DTSTAMP:202612${sent}T080000Z`,
      ...lines,
      'END:VEVENT',
      'END:VCALENDAR',
    ].join('\n'),
  );

test('deleted dates and notes keep their days when the organiser changes the time of a series', async () => {
  const report = (sent: number, ...lines: string[]) =>
    calendar.importBuffer(invitation(sent, 'UID:report', ...lines, 'SUMMARY:Отчёт'));
  const series = (sent: number, hour: string) =>
    report(sent, `DTSTART:20261226T${hour}0000Z`, 'RRULE:FREQ=DAILY;COUNT=4');
  const move = (sent: number, from: string, to: string) =>
    report(sent, `RECURRENCE-ID:202612${from}0000Z`, `DTSTART:202612${to}0000Z`);
  const listed = () => calendar.api.listCalendarEvents({ month: '2026-12' });
  const times = async () => (await listed()).map(({ start }) => start.slice(8, 13));

  await series(20, '10');
  await move(21, '28T10', '30T18');
  // Deletes the 27th, and the 28th under its moved start, 30T18. The deletion must be remembered
  // for the day in the series, not for the day shown.
  for (const { id, start } of await listed()) {
    if (/(27T10|30T18)/.test(start)) await calendar.api.deleteCalendarEvent(id);
  }
  await series(22, '15');
  // Every start has changed by five hours, and both deleted dates are still recognised.
  expect(await times()).toEqual(['26T15', '29T15']);
  // Another date that moves to the day of a deleted one is shown.
  await move(23, '29T15', '27T09');
  // The date at 27T09 belongs to the 29th in its series, so the deletion of the 27th doesn't
  // concern it.
  expect(await times()).toEqual(['26T15', '27T09']);
  // A later version of the whole series puts the 29th back in its place; the 27th and 28th stay
  // deleted.
  await series(24, '16');
  expect(await times()).toEqual(['26T16', '29T16']);
  // Dates that the user has brought back stay, too.
  await series(24, '16');
  // The remembered deletions are still stored with the series and are older than this version.
  // What keeps the 27th and 28th is that they are in the calendar again.
  await series(25, '17');
  expect(await times()).toEqual(['26T17', '27T17', '28T17', '29T17']);

  const [, second] = await listed();
  if (!second) throw new Error('An event is missing.');
  await calendar.api.saveCalendarEvent({ ...second, description: 'Взять отчёт' });
  // From 27T17, the nearest new start by the clock is 28T03, 10 hours away, while 27T03 is 14
  // hours away. The days have to be compared to keep the note on the 27th.
  await series(26, '03');
  expect((await listed()).map(({ description }) => description)).toEqual(['', 'Взять отчёт', '', '']);
});

/** A series in New York, with a change of its third date that names it in UTC. */
function importEvenings(sent: number, hour: number, changed: string, ...lines: string[]) {
  // In December, New York is five hours behind UTC: 20:00 on the 26th is 01:00 on the 27th. The
  // third date, the 28th at 20:00, is therefore named `29T01`.
  const series = [`DTSTART;TZID=America/New_York:20261226T${hour}0000`, 'RRULE:FREQ=DAILY;COUNT=4', ...lines];
  // Closes the series and begins a second event with the same UID; `invitation` adds the end of
  // that one.
  const next = ['END:VEVENT', 'BEGIN:VEVENT', `DTSTAMP:202612${sent}T080000Z`, 'UID:evening'];
  const change = [`RECURRENCE-ID:202612${changed}0000Z`, 'DTSTART;TZID=America/New_York:20261228T210000'];
  return calendar.importBuffer(invitation(sent, 'UID:evening', ...series, ...next, ...change));
}
const startsWithNotes = async () =>
  (await calendar.api.listCalendarEvents({ month: '2026-12' })).map(({ start, description }) =>
    `${start.slice(8, 13)} ${description}`.trim(),
  );

test("a date of a series is known by its day on the organiser's clock, even if a change names it in UTC", async () => {
  // Gives 27T01, 28T01, 29T02 and 30T01 in UTC. The third is the changed date, at 21:00 in New
  // York.
  await importEvenings(20, 20, '29T01');
  const [, second, , last] = await calendar.api.listCalendarEvents({ month: '2026-12' });
  if (!second || !last) throw new Error('An event is missing.');
  await calendar.api.deleteCalendarEvent(last.id);
  await calendar.api.saveCalendarEvent({ ...second, description: 'с отчётом' });
  // The date with the note is cancelled, and the note doesn't move to another day.
  await importEvenings(21, 19, '29T00', 'EXDATE;TZID=America/New_York:20261227T190000');
  // The noted date keeps its old start, 28T01, as the file no longer has it. The deleted fourth
  // date, which would now be 30T00, doesn't return.
  expect(await startsWithNotes()).toEqual(['27T00', '28T01 с отчётом', '29T02']);
});

test('a note stays with its date if an earlier version has imported the series', async () => {
  signedInAs = user;
  await importEvenings(20, 20, '29T01');
  // Earlier versions stored no days.
  for (const { source } of sharedEvents) delete source?.day;
  const [, second] = await calendar.api.listCalendarEvents({ month: '2026-12' });
  if (!second) throw new Error('An event is missing.');
  await calendar.api.saveCalendarEvent({ ...second, description: 'с отчётом' });
  await importEvenings(21, 19, '29T00');
  // Without a day, starts are compared with starts: 28T01 is one hour from 28T00. Compared with
  // days, it would seem to belong to the 28th, although it is the 27th in New York.
  expect(await startsWithNotes()).toEqual(['27T00', '28T00 с отчётом', '29T02', '30T00']);
});

test('events of different senders, or both flights of a booking, may have the same UID', async () => {
  const flight = (sent: number, title: string, time: string) =>
    invitation(sent, 'UID:booking', `DTSTART:202612${time}0000Z`, `SUMMARY:${title}`);
  // Joins files into one calendar by removing each end of a calendar that is followed by a new
  // beginning.
  const both = (...files: Buffer[]) =>
    Buffer.from(files.join('\n').replaceAll('END:VCALENDAR\nBEGIN:VCALENDAR\n', ''));
  const days = async () =>
    (await calendar.api.listCalendarEvents({ month: '2026-12' })).map(
      ({ title, start }) => `${title} ${start.slice(8, 13)}`,
    );
  const file = both(flight(20, 'Туда', '26T10'), flight(20, 'Обратно', '29T10'));
  expect(await calendar.importBuffer(file)).toMatchObject({ added: 2, duplicates: 0 });
  // Although they share UID and sending time, each flight finds its own stored event again.
  expect(await calendar.importBuffer(file)).toMatchObject({ added: 0, duplicates: 2 });
  // Sent earlier than the flights and with the same UID, but it is another event. It must be added
  // and not dropped as a former version.
  await calendar.importBuffer(flight(19, 'Концерт', '27T19'));
  // Updates the return flight and leaves the outward one and the concert alone.
  await calendar.importBuffer(flight(21, 'Обратно', '30T08'));
  expect(await days()).toEqual(['Туда 26T10', 'Концерт 27T19', 'Обратно 30T08']);

  // A flight with a change of planes, and an organiser who moves and renames his meeting.
  const plane = (title: string, time: string) => flight(20, title, time).toString().replace('booking', 'b2');
  await calendar.importBuffer(
    both(Buffer.from(plane('В Стамбул', '21T10')), Buffer.from(plane('В Анталью', '21T14'))),
  );
  const meeting = (sequence: number, title: string, time: string) =>
    invitation(22, 'UID:m', `SEQUENCE:${sequence}`, `DTSTART:202612${time}0000Z`, `SUMMARY:${title}`);
  await calendar.importBuffer(meeting(0, 'Отчёт', '22T10'));
  // Both versions have the same sending time, so the sequence number decides. The new title and
  // day must not make it a second meeting.
  await calendar.importBuffer(meeting(1, 'Отчёт (перенос)', '23T10'));
  expect((await days()).slice(0, 3)).toEqual(['В Стамбул 21T10', 'В Анталью 21T14', 'Отчёт (перенос) 23T10']);
});

test('a later invitation also updates a meeting in the other calendar, local or shared', async () => {
  const doctor = (sent: number, time: string) =>
    calendar.importBuffer(invitation(sent, 'UID:doctor', `DTSTART:202612${time}0000Z`, 'SUMMARY:Врач'));
  const report = (sent: number, ...lines: string[]) =>
    calendar.importBuffer(invitation(sent, 'UID:report', ...lines, 'SUMMARY:Отчёт'));
  const listed = async () =>
    (await calendar.api.listCalendarEvents({ month: '2026-12' })).map(
      ({ title, start, sharedCalendar }) => `${title} ${start.slice(8, 13)}${sharedCalendar ? ' всем' : ''}`,
    );
  const copy = async () => calendar.api.copyLocalCalendar(await calendar.api.previewCalendarCopy());

  await doctor(20, '28T10');
  await report(20, 'DTSTART:20261226T100000Z', 'RRULE:FREQ=DAILY;COUNT=2');
  signedInAs = user;
  // The meeting is stored locally, yet the import into the shared calendar knows it and adds no
  // second copy.
  expect(await doctor(20, '28T10')).toMatchObject({ added: 0, duplicates: 1 });
  // The later version goes to the shared calendar, while the older one remains on this computer.
  expect(await doctor(21, '29T15')).toMatchObject({ added: 1, duplicates: 0 });
  // The series is only in the local calendar, but that is enough for a change of one date to be
  // accepted.
  expect(await report(21, 'RECURRENCE-ID:20261227T100000Z', 'DTSTART:20261227T180000Z')).toMatchObject({
    added: 1,
    skipped: 0,
  });
  // Each meeting is listed once, in its latest version, wherever that is stored.
  expect(await listed()).toEqual(['Отчёт 26T10', 'Отчёт 27T18 всем', 'Врач 29T15 всем']);
  // Only the 26th is copied. The local versions of the other two are older than the shared ones
  // and must not replace them.
  expect(await copy()).toEqual({ copied: 1, skipped: 0 });

  // While nobody is signed in, both versions may be imported here, and the earlier one may be in the shared calendar too.
  signedInAs = undefined;
  await doctor(22, '30T09');
  signedInAs = user;
  // This time the local version is the later one, and it takes the place of the shared one.
  expect(await copy()).toEqual({ copied: 1, skipped: 0 });
  signedInAs = undefined;
  // Deletes the doctor's appointment, the last event of the month, so that its older version can
  // be imported here again.
  await calendar.api.deleteCalendarEvent(
    (await calendar.api.listCalendarEvents({ month: '2026-12' })).at(-1)?.id ?? '',
  );
  await doctor(21, '29T15');
  signedInAs = user;
  // The shared calendar already has the version of the 22nd, so the one of the 21st is skipped.
  expect(await copy()).toEqual({ copied: 0, skipped: 1 });
  expect(await listed()).toEqual(['Отчёт 26T10 всем', 'Отчёт 27T18 всем', 'Врач 30T09 всем']);
});

test('a meeting that was edited or deleted leaves no former version in the other calendar', async () => {
  const doctor = (sent: number, day: number) =>
    calendar.importBuffer(invitation(sent, 'UID:doctor', `DTSTART;VALUE=DATE:202612${day}`, 'SUMMARY:Врач'));
  const listed = () => calendar.api.listCalendarEvents({ month: '2026-12' });
  // The first round has the older version in the shared calendar and the later one on this
  // computer; the second round has them the other way round.
  for (const earlier of [user, undefined]) {
    signedInAs = earlier;
    await doctor(20, 28);
    signedInAs = earlier ? undefined : user;
    await doctor(21, 29);
    signedInAs = user;
    // Signed in, the list covers both calendars, but shows the later version alone.
    const [latest] = await listed();
    if (!latest) throw new Error('The meeting is there');
    await calendar.api.saveCalendarEvent({ ...latest, title: 'Врач с Анной' });
    expect(await titles()).toEqual([earlier ? 'Врач с Анной' : 'Врач с Анной (общее)']);
    await calendar.api.deleteCalendarEvent(latest.id);
    // The older version was hidden by the later one. Deleting just the later one would bring it
    // back.
    expect(await titles()).toEqual([]);
  }
});

test('a series that is moved while signed out is listed and copied without its old dates', async () => {
  const series = (sent: number, start: string, ...lines: string[]) =>
    calendar.importBuffer(
      invitation(sent, 'UID:report', `DTSTART:202612${start}0000Z`, ...lines, 'SUMMARY:Отчёт'),
    );
  const listed = async () =>
    (await calendar.api.listCalendarEvents({ month: '2026-12' })).map(({ start }) => start.slice(8, 13));
  signedInAs = user;
  // Gives the 24th to the 27th at 12:00, in the shared calendar.
  await series(20, '24T12', 'RRULE:FREQ=DAILY;COUNT=4');
  signedInAs = undefined;
  // The new version, with the 26th and 27th at 10:00, is stored on this computer and can't touch
  // the shared dates yet.
  await series(25, '26T10', 'RRULE:FREQ=DAILY;COUNT=2');
  signedInAs = user;
  // The 24th stays, while the old starts from the 25th on are gone.
  const moved = ['24T12', '26T10', '27T10'];
  expect(await listed()).toEqual(moved);
  await calendar.api.copyLocalCalendar(await calendar.api.previewCalendarCopy());
  expect(await listed()).toEqual(moved);
  // Before copying, old dates may merely be hidden from the list. Afterwards they must really be
  // gone from the shared calendar.
  expect(sharedEvents).toHaveLength(3);
});

test('the later number of an invitation counts, whatever the clock of its sender says', async () => {
  const doctor = (sent: number, number: number, time: string) =>
    calendar.importBuffer(
      invitation(sent, 'UID:doctor', `SEQUENCE:${number}`, `DTSTART:202612${time}0000Z`, 'SUMMARY:Врач'),
    );
  await doctor(21, 0, '28T10');
  // Sent a day before the stored version, but its sequence number is higher, so it wins.
  expect(await doctor(20, 1, '29T15')).toMatchObject({ added: 1 });
  // The first invitation has the later sending time and still can't undo the change.
  expect(await doctor(21, 0, '28T10')).toMatchObject({ added: 0, duplicates: 1 });
  expect(await titles()).toEqual(['Врач']);
});

test('a long series is imported as far as the local calendar has room', async () => {
  // The series has no end. The description repeats 9 characters 200 times, 17 bytes each in UTF-8,
  // so every date takes more than 3,400 bytes and the size limit is reached before the 500 events.
  const series = (uid: string) =>
    calendar.importBuffer(
      invitation(
        20,
        ...[`UID:${uid}`, 'DTSTART:20261226T100000Z', 'RRULE:FREQ=DAILY', `SUMMARY:${uid}`],
        `DESCRIPTION:${'Повестка '.repeat(200)}`,
      ),
    );
  // Cutting an endless series at 180 dates doesn't count as limited; that is said when dates find
  // no room.
  expect(await series('first')).toMatchObject({ added: 180, limited: false });
  const second = await series('second');
  expect(second).toMatchObject({ limited: true, firstStart: '2026-12-26T10:00:00.000Z' });
  // The exact number depends on the size of the stored JSON, so only a lower bound is checked.
  expect(second.added).toBeGreaterThan(50);
  // Dates without room are taken off the duplicates, which leaves just those that the first
  // attempt had stored.
  expect(await series('second')).toMatchObject({ added: 0, duplicates: second.added, limited: true });
});

test('the calendar holds 500 events, and an import stops there', async () => {
  // Fills the service directly up to one event below the limit, instead of saving 499 times.
  sharedEvents = Array.from({ length: 499 }, (_, index) => ({
    ...event('Занято', '2026-01-01'),
    id: String(index),
  }));
  signedInAs = user;
  await calendar.api.saveCalendarEvent(event('Последнее'));
  await expect(calendar.api.saveCalendarEvent(event('Лишнее'))).rejects.toThrow(
    'Календарь вмещает до 500 событий.',
  );
  expect(sharedEvents).toHaveLength(500);
});

test("unreadable events in the shared calendar don't hide the others", async () => {
  const { id } = await calendar.api.saveCalendarEvent(event('Здесь'));
  signedInAs = user;
  // Has the `id` of the local event, so an unreadable entry could pass for its copy and hide it.
  const noDay = { ...event('Без даты'), id, allDay: true, start: '', end: 'завтра' };
  // An all-day event with a time instead of a date.
  const noEnd = { ...event('Весь день'), id: 'odd', allDay: true };
  // The list even begins with null, so reading any member without a check would throw.
  sharedEvents = [null as unknown as StoredEvent, noDay, noEnd, { ...event('Там'), id: 'shared' }];
  expect(await titles()).toEqual(['Здесь', 'Там (общее)']);
  const copy = await calendar.api.previewCalendarCopy();
  // The unreadable entry with the same `id` doesn't count as a copy, so the local event is still
  // copied.
  expect(await calendar.api.copyLocalCalendar(copy)).toEqual({ copied: 1, skipped: 0 });
  // Both start at the same time, and events with equal sort keys keep their stored order. The new
  // copy therefore comes last.
  expect(await titles()).toEqual(['Там (общее)', 'Здесь (общее)']);
});

test("known events are listed at once, even if the sync service can't be reached", async () => {
  await calendar.api.saveCalendarEvent(event('Здесь'));
  signedInAs = user;
  sharedEvents = [{ ...event('Там'), id: 'shared' }];
  isOffline = true;
  // A full listing fails as a whole instead of passing off the local events as the complete month.
  await expect(calendar.api.listCalendarEvents({ month: '2026-12' })).rejects.toThrow('Нет связи');
  const known = await calendar.api.listCalendarEvents({ month: '2026-12', cacheOnly: true });
  expect(known.map(({ title }) => title)).toEqual(['Здесь', 'Там']);
});
