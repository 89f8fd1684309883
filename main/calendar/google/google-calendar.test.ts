import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createGoogleServices, type GoogleServices } from '../../../tests/google-services/google-services.ts';
import { createProfileInMemory, type ProfileInMemory } from '../../../tests/profile-in-memory.ts';
import { createSecretsInMemory } from '../../../tests/secrets-in-memory.ts';
import { altered, lost, refused, unreachable } from '../../../tests/stand-ins/plays.ts';
import { connectGoogleCalendar } from '../../../tests/sync-service/google-calendar.ts';
import { createSyncService, type SyncService } from '../../../tests/sync-service/sync-service.ts';
import { createVault } from '../../accounts/vault.ts';
import { createDesktopGoogleCalendar } from './google-calendar.ts';
import { MAX_CACHE_BYTES } from './google-calendar-cache.ts';
import { createGoogleCalendarOAuth } from './google-calendar-sign-in.ts';
import { createGoogleCalendarSync } from './google-calendar-sync.ts';
import { createSharedGoogleCalendar } from './shared-google-calendar.ts';

/**
 * Also the id of the primary calendar, which is why the tests select it by this address.
 */
const EMAIL = 'anna@gmail.com';
const MARCH = { month: '2026-03' };
const secrets = createSecretsInMemory();
let folder: string;
let google: GoogleServices;
let service: SyncService;
let store: ProfileInMemory;
let syncOwner: string;
let client: { clientId: string; clientSecret: string };

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'velmora-google-'));
  google = createGoogleServices();
  service = createSyncService();
  client = google.addClient(7001);
  const user = service.addUser({ email: EMAIL, credential: 'x'.repeat(43) });
  // The profile's session and the targets of operations must both name this id, or the calendar
  // refuses them.
  syncOwner = user.id;
  store = createProfileInMemory();
});
afterEach(async () => {
  await rm(folder, { recursive: true });
  // Checked after each test, so that a malformed request fails it even if the calendar coped with
  // the answer.
  expect([google.malformed, service.malformed]).toEqual([[], []]);
});

/** Starts the program again. */
function start() {
  // Without `maxBytes` the option is left out entirely, and `createVault` applies its own limit.
  const vault = (name: string, maxBytes?: number) =>
    createVault({ path: join(folder, name), secrets, ...(maxBytes && { maxBytes }) });
  const env = {
    VELMORA_GOOGLE_CALENDAR_CLIENT_ID: client.clientId,
    VELMORA_GOOGLE_CALENDAR_CLIENT_SECRET: client.clientSecret,
  };
  const oauth = createGoogleCalendarOAuth({ fetchImpl: google.fetch, openExternal: google.openBrowser, env });
  const { load } = store;
  return createDesktopGoogleCalendar({
    load,
    // Sign-in opens the browser through `google.openBrowser` above. This one is for the service's
    // page, which no test here opens.
    openExternal: async () => {},
    shared: createSharedGoogleCalendar({ load, origin: service.origin, fetchImpl: service.fetch }),
    local: createGoogleCalendarSync({
      vault: vault('google-calendar.vault'),
      cacheVault: vault('google-calendar-cache.vault', MAX_CACHE_BYTES),
      oauth,
      fetchImpl: google.fetch,
      // Neither `chooseClient` nor `createOperations` is passed, so this sign-in can't import a
      // client or create events.
      getGmailClientIds: async () => [],
    }),
  });
}
/**
 * Adds an event from 10:00 to 11:00 UTC to the primary calendar. `more` is spread last, so it can
 * also replace these fields.
 */
const addEvent = (summary: string, day: string, more = {}) => {
  const calendars = google.calendars(EMAIL);
  const at = (hour: string) => ({ dateTime: `${day}T${hour}:00:00Z` });
  return calendars.addEvent(calendars.primary, { summary, start: at('10'), end: at('11'), ...more });
};
const titles = ({ events }: { events: { title: string }[] }) => events.map(({ title }) => title);

test('a stored month is shown even offline, and updated from Google', async () => {
  addEvent('Смета', '2026-03-05', { description: '<p>Час &amp; не больше</p><script>x</script>' });
  const first = start();
  expect(await first.connectGoogleCalendar(undefined)).toMatchObject({ status: 'connected', email: EMAIL });
  // With no calendar selected there is nothing to load, so the empty month counts as current.
  // After the selection below, the same empty month is stale until the first refresh.
  expect(await first.getGoogleCalendarMonth(MARCH)).toMatchObject({ events: [], stale: false });
  await first.setGoogleCalendarSelection({ calendarIds: [EMAIL] });
  expect(await first.getGoogleCalendarMonth(MARCH)).toMatchObject({ events: [], stale: true });
  const month = await first.refreshGoogleCalendar(MARCH);
  // The tags are gone, the entity is decoded, and the content of the script is dropped along with
  // its tag.
  expect(month).toMatchObject({ events: [{ title: 'Смета', description: 'Час & не больше' }], stale: false });

  google.always('*', unreachable());
  // Google is already unreachable when this second instance starts, so the title can only come
  // from the vault file.
  const later = start();
  expect(titles(await later.getGoogleCalendarMonth(MARCH))).toEqual(['Смета']);
  const offline = await later.refreshGoogleCalendar(MARCH);
  expect([titles(offline), offline.stale, offline.error]).toEqual([
    ['Смета'],
    true,
    expect.stringContaining('Google не ответил'),
  ]);
  // If the stored events can't be deleted, the account stays, so that the user can try again.
  const cache = join(folder, 'google-calendar-cache.vault');
  await rm(cache);
  // A folder with something in it now stands where the file was, which makes deleting the cache
  // fail. `disconnect` then stops before it removes the connection.
  await mkdir(join(cache, 'in-the-way'), { recursive: true });
  await expect(later.disconnectGoogleCalendar(undefined)).rejects.toThrow();
  expect(await later.getGoogleCalendarState()).toMatchObject({ status: 'connected' });
  await rm(cache, { recursive: true });
  await later.disconnectGoogleCalendar(undefined);
  // Both vault files are gone. The client comes from the environment, so nothing is left to keep
  // in the connection's vault.
  expect(await readdir(folder)).toEqual([]);
});

test('after access is revoked, a clear message is shown and the stored events are deleted', async () => {
  addEvent('Смета', '2026-03-05');
  const calendar = start();
  await calendar.connectGoogleCalendar(undefined);
  await calendar.setGoogleCalendarSelection({ calendarIds: [EMAIL] });
  await calendar.refreshGoogleCalendar(MARCH);
  google.revokeAccess(EMAIL);
  const month = await calendar.refreshGoogleCalendar(MARCH);
  expect(month).toMatchObject({ events: [], error: 'Войдите в Google Календарь повторно.' });
  expect(month.state.status).toBe('reauthorize');
  // The connection's vault stays, because it remembers the account and the selected calendars for
  // the next sign-in.
  expect(await readdir(folder)).toEqual(['google-calendar.vault']);
  // With another account, the chosen calendars would show other events.
  google.person.email = 'vera@gmail.com';
  await expect(calendar.connectGoogleCalendar(undefined)).rejects.toThrow('Выберите прежний аккаунт Google');
  google.person.email = EMAIL;
  await calendar.connectGoogleCalendar(undefined);
  // The calendars aren't selected again here: the event appears only because the selection
  // outlived the new sign-in.
  expect(titles(await calendar.refreshGoogleCalendar(MARCH))).toEqual(['Смета']);
});

test('a refused, cancelled or repeated sign-in changes nothing', async () => {
  const calendar = start();
  google.person.answer = 'refuses';
  // A refusal is an ordinary outcome for the user, so the call resolves with the state instead of
  // rejecting.
  expect(await calendar.connectGoogleCalendar(undefined)).toMatchObject({ status: 'disconnected' });
  google.person.answer = 'leaves';
  // Not awaited, because this person never answers. The promise stays pending until the
  // cancellation below, and then resolves with the unchanged state.
  const open = calendar.connectGoogleCalendar(undefined);
  await expect(calendar.connectGoogleCalendar(undefined)).rejects.toThrow('уже открыт в браузере');
  await calendar.cancelGoogleCalendarConnection();
  expect(await open).toMatchObject({ status: 'disconnected' });
});

test('a failing calendar keeps its stored events, a deleted one loses them', async () => {
  const calendars = google.calendars(EMAIL);
  const work = calendars.addCalendar({ summary: 'Работа', accessRole: 'reader' });
  // An all-day event of one day, because Google's end date is exclusive.
  const time = { start: { date: '2026-03-07' }, end: { date: '2026-03-08' } };
  calendars.addEvent(work, { summary: 'Отчёт', ...time });
  addEvent('Смета', '2026-03-05');
  const calendar = start();
  await calendar.connectGoogleCalendar(undefined);
  await calendar.setGoogleCalendarSelection({ calendarIds: [EMAIL, work.id] });
  expect(titles(await calendar.refreshGoogleCalendar(MARCH))).toEqual(['Смета', 'Отчёт']);

  // Only one of the two calendars fails. Whichever it is, its stored events are still shown, and
  // the month is marked stale.
  google.next('GET /calendars/{id}/events', refused(500));
  const partly = await calendar.refreshGoogleCalendar(MARCH);
  expect([titles(partly), partly.stale]).toEqual([['Смета', 'Отчёт'], true]);
  // This answer arrives as a success but its list is text, so it must be reported as incomplete
  // rather than taken for an empty month.
  google.next('GET /calendars/{id}/events', altered({ items: 'не список' }));
  expect((await calendar.refreshGoogleCalendar(MARCH)).error).toContain('вернул неполный ответ');
  calendars.removeCalendar(work.id);
  const without = await calendar.refreshGoogleCalendar(MARCH);
  // A lost calendar differs from a failing one: its events disappear, and the error names it.
  expect([titles(without), without.error]).toEqual([['Смета'], 'Работа. Доступ к календарю Google потерян.']);
});

test("an invalid event or calendar doesn't hide the others", async () => {
  const calendars = google.calendars(EMAIL);
  addEvent('Смета', '2026-03-05');
  const day = { date: '2026-03-07' };
  // In turn, an event lasting a thousand years, one that mixes a date with a time, and one that
  // ends on the day it starts and so has no length.
  const odd = [
    { start: { date: '1066-10-14' }, end: { date: '2066-10-14' } },
    { start: day, end: { dateTime: '2026-03-08T10:00:00Z' } },
    { start: day, end: day },
  ];
  for (const times of odd) calendars.addEvent(calendars.primary, times);
  // The space makes this id invalid, so the calendar is missing from the list below.
  calendars.addCalendar({ id: 'с пробелом', summary: 'Странный' });
  const calendar = start();
  const { calendars: listed } = await calendar.connectGoogleCalendar(undefined);
  expect(listed.map(({ id }) => id)).toEqual([EMAIL]);
  await calendar.setGoogleCalendarSelection({ calendarIds: [EMAIL] });
  const { events, stale } = await calendar.refreshGoogleCalendar(MARCH);
  // Skipped events don't count as a failed refresh, so the month isn't stale.
  expect([titles({ events }), stale]).toEqual([['Смета'], false]);
});

test('through the sync service an event is written once, and never to another connection', async () => {
  const user = service.user(EMAIL);
  const { token } = service.openSession(user);
  const sync = { serverUrl: service.origin, token, userId: syncOwner, credentialVersion: 2 as const };
  await store.mutate((profile) => void Object.assign(profile, { sync }));
  const calendar = start();
  // The session is valid but the service has no calendar yet. The local one is used, with an offer
  // to connect through the service.
  expect(await calendar.getGoogleCalendarState()).toMatchObject({ source: 'local', canConnectViaSync: true });
  // An invalid answer doesn't tell where the calendar is connected.
  service.next('GET /v1/calendar/google/state', altered({ status: 'odd' }));
  await expect(calendar.getGoogleCalendarState()).rejects.toThrow('Не удалось связаться с общим');

  connectGoogleCalendar(user, google.calendars(EMAIL));
  const { eventConnectionId = '', source } = await calendar.getGoogleCalendarState();
  expect(source).toBe('sync');
  const event = {
    title: 'Смета',
    start: '2026-03-05T10:00:00.000Z',
    end: '2026-03-05T11:00:00.000Z',
    allDay: false,
    location: '',
    description: '',
  };
  const target = { source: 'sync' as const, syncOwner };
  // The same id goes into the creation and the status request, which lets the service recognise
  // the operation.
  const operationId = '11111111-1111-4111-8111-111111111111';
  const operation = { target, connectionId: eventConnectionId, calendarId: EMAIL, operationId };
  // The service creates the event but its answer is lost. The caller can't tell whether it worked,
  // so the error says uncertain, and the status request below settles it.
  service.next('POST /v1/calendar/google/create', lost);
  await expect(calendar.createGoogleCalendarEvent({ ...operation, event })).rejects.toMatchObject({
    code: 'google_calendar_edit_uncertain',
  });
  expect(await calendar.getGoogleCalendarCreateStatus(operation)).toMatchObject({ status: 'created' });
  const month = await calendar.refreshGoogleCalendar(MARCH);
  expect(titles(month)).toEqual(['Смета']);
  const [shown] = month.events;
  // Three invalid entries and a valid one: nothing at all, an unreadable start, and an all-day
  // event that has times. Only the last may be shown.
  const events = [null, { ...shown, start: 'никогда' }, { ...shown, allDay: true }, shown];
  service.next('POST /v1/calendar/google/month', altered({ events }));
  expect((await calendar.refreshGoogleCalendar(MARCH)).events).toEqual([shown]);

  // Connecting again replaces the connection, while `operation` still carries the earlier id. The
  // creation must fail rather than write to the new connection.
  connectGoogleCalendar(user, google.calendars(EMAIL));
  await calendar.getGoogleCalendarState();
  await expect(calendar.createGoogleCalendarEvent({ ...operation, event })).rejects.toMatchObject({
    code: 'google_calendar_connection_changed',
  });
  // The local sign-in is refused as a target, even with an otherwise complete request.
  await expect(
    calendar.createGoogleCalendarEvent({ ...operation, event, target: { source: 'local' } }),
  ).rejects.toMatchObject({ code: 'google_calendar_edit_forbidden' });

  // While the service is unreachable, no other calendar may be shown instead.
  service.always('GET /v1/calendar/google/state', unreachable());
  await expect(calendar.getGoogleCalendarState()).rejects.toThrow('Не удалось связаться с общим');
});
