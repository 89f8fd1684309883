import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { ListedCalendarEvent } from '../../shared/calendar/calendar-event.ts';
import { createSecretsInMemory } from '../../tests/secrets-in-memory.ts';
import { lost, unreachable } from '../../tests/stand-ins/plays.ts';
import { createSyncDevice } from '../../tests/sync-device.ts';
import { createSyncService, type SyncService } from '../../tests/sync-service/sync-service.ts';
import { createVault } from '../accounts/vault.ts';
import { createCalendar } from './calendar.ts';
import { createDesktopCalendarSync } from './shared-calendar.ts';

async function createComputer(service: SyncService, name: string) {
  const folder = await mkdtemp(join(tmpdir(), 'calendar-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const { load, mutate } = createSyncDevice(service, name).store;
  const vault = createVault({ path: join(folder, 'calendar.vault'), secrets: createSecretsInMemory() });
  const start = () =>
    createCalendar({
      vault,
      dialogs: { open: async () => [], save: async () => undefined },
      shared: createDesktopCalendarSync({ load, origin: service.origin, fetchImpl: service.fetch }),
    }).api;
  let api = start();
  let shown: ListedCalendarEvent;
  return {
    restart() {
      api = start();
    },
    copyToShared: async () => api.copyLocalCalendar(await api.previewCalendarCopy()),
    signOut: () =>
      mutate((profile) => {
        delete profile.sync;
      }),
    add: (title: string) =>
      api.saveCalendarEvent({
        title,
        start: '2026-12-30',
        end: '2026-12-31',
        allDay: true,
        location: '',
        description: '',
      }),
    edit: (change: object) => api.saveCalendarEvent({ ...shown, ...change, base: shown }),
    async look() {
      [shown] = (await api.listCalendarEvents({ month: '2026-12' })) as [ListedCalendarEvent];
      return shown;
    },
    async titles(options: { cacheOnly?: true } = {}) {
      const events = await api.listCalendarEvents({ month: '2026-12', ...options });
      return events.map(({ title }) => title).sort();
    },
  };
}

test('if two computers edit the shared calendar at once, the later one gets a message and nothing is lost', async () => {
  const service = createSyncService();
  const here = await createComputer(service, 'here');
  const there = await createComputer(service, 'there');
  await here.add('Обед');
  // One computer writes between the other one's reading and writing.
  service.next('PUT /v1/calendar', async (answer) => {
    await there.add('Поезд');
    return answer();
  });
  await expect(here.add('Встреча')).rejects.toThrow('Календарь изменился на другом устройстве.');
  await here.add('Встреча');
  expect(await there.titles()).toEqual(['Встреча', 'Обед', 'Поезд']);
  expect(service.malformed).toEqual([]);
});

test('two computers can change the same event, and a change of the same part is replaced only knowingly', async () => {
  const service = createSyncService();
  const [here, there] = [await createComputer(service, 'here'), await createComputer(service, 'there')];
  await here.add('Встреча');
  for (const computer of [here, there]) await computer.look();
  await here.edit({ start: '2026-12-28', end: '2026-12-29' });
  await there.edit({ description: 'Взять паспорт' });
  expect(await here.look()).toMatchObject({ start: '2026-12-28', description: 'Взять паспорт' });
  const refusal = 'Событие изменилось на другом устройстве.';
  await here.edit({ title: 'Приём', location: 'Зал' });
  await expect(there.edit({ title: 'Визит' })).rejects.toThrow(refusal);
  expect(await there.titles()).toEqual(['Приём']);
  // The user hasn't been told of this change yet.
  await here.look();
  await here.edit({ title: 'Осмотр' });
  await expect(there.edit({ title: 'Визит' })).rejects.toThrow(refusal);
  await there.edit({ title: 'Визит' });
  expect(await here.look()).toMatchObject({ title: 'Визит', location: 'Зал', description: 'Взять паспорт' });
});

test('an event is stored once even if the answer is lost, and known events can be read offline', async () => {
  const service = createSyncService();
  const computer = await createComputer(service, 'here');
  service.next('PUT /v1/calendar', lost);
  await computer.add('Обед');

  // The answer is lost with the connection, and the user saves again.
  service.next('PUT /v1/calendar', async (answer) => {
    service.next('GET /v1/calendar', unreachable());
    return lost(answer, '');
  });
  await expect(computer.add('Поезд')).rejects.toThrow('Не удалось подключиться к общему календарю.');
  await computer.add('Поезд');
  expect(await computer.titles()).toEqual(['Обед', 'Поезд']);

  const restore = service.always('*', unreachable());
  await expect(computer.titles()).rejects.toThrow('Не удалось подключиться к общему календарю.');
  expect(await computer.titles({ cacheOnly: true })).toEqual(['Обед', 'Поезд']);
  await expect(computer.add('Встреча')).rejects.toThrow('Не удалось подключиться к общему календарю.');
  restore();
  expect(await computer.titles()).toEqual(['Обед', 'Поезд']);
  // After signing out, nothing of the former user is shown.
  await computer.signOut();
  expect(await computer.titles({ cacheOnly: true })).toEqual([]);
});

test('after an offline restart, events copied to the shared calendar are not shown as local ones', async () => {
  const service = createSyncService();
  const computer = await createComputer(service, 'here');
  const openAgain = service.always('GET /v1/calendar', () => new Response(null, { status: 404 }));
  await computer.add('Обед');
  openAgain();
  await computer.copyToShared();
  computer.restart();
  service.always('*', unreachable());
  expect(await computer.titles({ cacheOnly: true })).toEqual([]);
  await computer.signOut();
  expect(await computer.titles({ cacheOnly: true })).toEqual(['Обед']);
});
