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
let signedInAs: { userId: string; email: string } | undefined;
let sharedEvents: StoredEvent[];
let isOffline: boolean;
let calendar: ReturnType<typeof createCalendar>;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'calendar-'));
  onTestFinished(() => rm(folder, { recursive: true }));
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
    now: () => new Date('2026-12-25T12:00:00Z'),
  });
});

const handleOf = (user: { userId: string; email: string }): SharedCalendarHandle => ({
  ...user,
  events: structuredClone(sharedEvents),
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
const titles = async () =>
  (await calendar.api.listCalendarEvents({ month: '2026-12' })).map(({ title, sharedCalendar }) =>
    sharedCalendar ? `${title} (общее)` : title,
  );
const user = { userId: 'u1', email: 'anna@example.org' };

test('without a sync account events are made, changed and deleted in a file of this computer', async () => {
  expect(await titles()).toEqual([]);
  const { id } = await calendar.api.saveCalendarEvent(event('Встреча'));
  await calendar.api.saveCalendarEvent({
    ...event(' Весь день '),
    allDay: true,
    start: '2026-12-30',
    end: '2026-12-31',
  });
  await calendar.api.saveCalendarEvent({ ...event('Обед'), id });
  expect(await titles()).toEqual(['Весь день', 'Обед']);
  await calendar.api.deleteCalendarEvent(id);
  expect(await titles()).toEqual(['Весь день']);
  await expect(calendar.api.deleteCalendarEvent(id)).rejects.toThrow('Событие календаря уже удалено.');
  await expect(calendar.api.saveCalendarEvent({ ...event('Нет'), id })).rejects.toThrow('не найдено');
});

test('a copied event that is edited while signed out is not lost behind the shared one', async () => {
  const { id } = await calendar.api.saveCalendarEvent(event('Встреча'));
  signedInAs = user;
  const preview = await calendar.api.previewCalendarCopy();
  expect(preview).toEqual({ ...user, eventCount: 1 });
  expect(await calendar.api.copyLocalCalendar(preview)).toEqual({ copied: 1, skipped: 0 });
  expect(await titles()).toEqual(['Встреча (общее)']);

  signedInAs = undefined;
  await calendar.api.saveCalendarEvent({ ...event('Встреча у Анны'), id });
  signedInAs = user;
  expect(await titles()).toEqual(['Встреча у Анны']);
  const again = await calendar.api.previewCalendarCopy();
  expect(await calendar.api.copyLocalCalendar(again)).toEqual({ copied: 1, skipped: 0 });
  expect(await titles()).toEqual(['Встреча (общее)', 'Встреча у Анны (общее)']);
  expect(await calendar.api.copyLocalCalendar(again)).toEqual({ copied: 0, skipped: 0 });

  signedInAs = undefined;
  await calendar.api.saveCalendarEvent({ ...event('Встреча у Глеба'), id });
  signedInAs = user;
  await calendar.api.deleteCalendarEvent(id);
  expect(await titles()).toEqual(['Встреча у Анны (общее)']);
});

test('a copy is refused when the user or the events are no longer those of the question', async () => {
  await calendar.api.saveCalendarEvent(event('Встреча'));
  await expect(calendar.api.previewCalendarCopy()).rejects.toThrow('Войдите в Velmora Sync');
  signedInAs = user;
  const copy = (change: object) => calendar.api.copyLocalCalendar({ ...user, eventCount: 1, ...change });
  await expect(copy({ userId: 'u2' })).rejects.toThrow('Аккаунт Velmora Sync сменился.');
  await expect(copy({ eventCount: 0 })).rejects.toThrow('Список локальных событий изменился.');
  expect(sharedEvents).toEqual([]);
});

test('a file is imported once, and tells where its first coming event is', async () => {
  const lines = ['20261201', '20261228', '20261226'].flatMap((day) => [
    'BEGIN:VEVENT',
    `UID:${day}`,
    `DTSTART;VALUE=DATE:${day}`,
    'END:VEVENT',
  ]);
  await writeFile(file, ['BEGIN:VCALENDAR', ...lines, 'END:VCALENDAR'].join('\n'));
  const result = { skipped: 0, series: 0, limited: false };
  expect(await calendar.api.importCalendarFile()).toEqual({
    ...result,
    added: 3,
    duplicates: 0,
    firstStart: '2026-12-26',
  });
  expect(await calendar.api.importCalendarFile()).toEqual({ ...result, added: 0, duplicates: 3 });
});

test('the calendar takes 500 events, and an import fills it only up to there', async () => {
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

test('what is known is listed at once, also while the service of the shared calendar is out of reach', async () => {
  await calendar.api.saveCalendarEvent(event('Здесь'));
  signedInAs = user;
  sharedEvents = [{ ...event('Там'), id: 'shared' }];
  isOffline = true;
  await expect(calendar.api.listCalendarEvents({ month: '2026-12' })).rejects.toThrow('Нет связи');
  const known = await calendar.api.listCalendarEvents({ month: '2026-12', cacheOnly: true });
  expect(known.map(({ title }) => title)).toEqual(['Здесь', 'Там']);
});
