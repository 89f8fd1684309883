import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { readLimited } from '../../sync/read-limited.ts';
import { type MonthWindow, occursIn } from '../calendar-events.ts';
import { type CatalogEntry, isReadRole, normalizeCalendar } from './google-calendar-entry.ts';
import { type CachedGoogleEvent, monthBounds, toEvent } from './google-event.ts';
import { incompleteAnswer, offline, PERMISSION_LOST, resourceError } from './google-failures.ts';
import { validOpaque } from './google-values.ts';

const BASE = 'https://www.googleapis.com/calendar/v3';
const CALENDARS = '/users/me/calendarList';
const ENTRY_FIELDS = 'id,summary,timeZone,primary,accessRole,deleted';
const LIST_FIELDS = `items(id,summary,summaryOverride,timeZone,primary,accessRole,deleted),nextPageToken`;
const MONTH_FIELDS =
  'accessRole,items(id,status,summary,start,end,location,description,htmlLink),nextPageToken';
const DEADLINE_MS = 15_000;
const MAX_PAGE_BYTES = 4_194_304;
const MAX_PAGES = 100;
const MAX_CALENDARS = 1_000;
const MAX_SNAPSHOT_BYTES = 8_388_608;
const MAX_EVENTS = 20_000;

type Parameters = Record<string, string>;
/** Asks Google for one resource. Whoever gives it looks after the access token. */
export type AskCalendar = (resource: string, parameters: Parameters) => Promise<JsonRecord>;

/** One request with a token that may be refused. */
export async function requestCalendar(
  fetchImpl: typeof fetch,
  accessToken: string,
  { resource, parameters, signal }: { resource: string; parameters: Parameters; signal: AbortSignal },
): Promise<JsonRecord> {
  const response = await fetchImpl(`${BASE}${resource}?${new URLSearchParams(parameters)}`, {
    headers: { Authorization: `Bearer ${accessToken}`, Accept: 'application/json' },
    redirect: 'error',
    signal: AbortSignal.any([signal, AbortSignal.timeout(DEADLINE_MS)]),
  }).catch(() => undefined);
  signal.throwIfAborted();
  if (!response) throw offline();
  const body = await readLimited(response, MAX_PAGE_BYTES).catch(() => undefined);
  signal.throwIfAborted();
  if (!response.ok) throw resourceError(response.status, body);
  if (!isRecord(body)) throw incompleteAnswer();
  return body;
}

async function* pages(
  ask: AskCalendar,
  resource: string,
  parameters: Parameters,
): AsyncGenerator<{
  items: unknown[];
  page: JsonRecord;
}> {
  const seen = new Set<string>();
  let pageToken: unknown;
  do {
    const page = await ask(resource, { ...parameters, ...(validOpaque(pageToken, 4_096) && { pageToken }) });
    const { items = [] } = page;
    if (!Array.isArray(items)) throw incompleteAnswer();
    yield { items, page };
    pageToken = page.nextPageToken || undefined;
    if (pageToken === undefined) return;
    // A list that leads back to itself would never end.
    if (!validOpaque(pageToken, 4_096) || seen.has(pageToken)) throw incompleteAnswer();
    seen.add(pageToken);
  } while (seen.size < MAX_PAGES);
  throw incompleteAnswer();
}

export async function listCalendars(ask: AskCalendar): Promise<CatalogEntry[]> {
  const parameters = { minAccessRole: 'reader', showHidden: 'true', maxResults: '250', fields: LIST_FIELDS };
  const calendars = new Map<string, CatalogEntry>();
  for await (const { items } of pages(ask, CALENDARS, parameters)) {
    for (const item of items) {
      const entry = normalizeCalendar(item);
      if (entry) calendars.set(entry.id, entry);
    }
    if (calendars.size > MAX_CALENDARS) {
      throw new UserError('В Google слишком много календарей для одного профиля.');
    }
  }
  return [...calendars.values()].sort(
    (one, other) =>
      Number(other.primary) - Number(one.primary) ||
      one.name.localeCompare(other.name, 'ru') ||
      (one.id < other.id ? -1 : 1),
  );
}

/** Undefined when the user may no longer read it. */
export async function findCalendar(ask: AskCalendar, id: string): Promise<CatalogEntry | undefined> {
  const entry = normalizeCalendar(
    await ask(`${CALENDARS}/${encodeURIComponent(id)}`, { fields: ENTRY_FIELDS }),
  );
  return entry?.id === id ? entry : undefined;
}

type ListedMonth = { events: CachedGoogleEvent[]; size: number; accessRole: string };

/** One month of one calendar. Events that repeat come as the single events they are. */
export async function listMonth(
  ask: AskCalendar,
  owner: string,
  calendar: CatalogEntry,
  window: MonthWindow,
): Promise<ListedMonth> {
  const parameters = {
    ...monthBounds(window, calendar.timeZone),
    singleEvents: 'true',
    showDeleted: 'false',
    maxResults: '250',
    timeZone: 'UTC',
    fields: MONTH_FIELDS,
  };
  const resource = `/calendars/${encodeURIComponent(calendar.id)}/events`;
  const month = collectMonth(owner, calendar, window);
  let accessRole: string | undefined;
  for await (const { items, page } of pages(ask, resource, parameters)) {
    accessRole = nextRole(accessRole, page.accessRole);
    items.forEach(month.add);
    if (month.events.size > MAX_EVENTS) {
      throw new UserError('Календарь Google содержит слишком много событий за этот месяц.');
    }
  }
  return {
    events: [...month.events.values()].map(({ event }) => event),
    size: month.size(),
    accessRole: accessRole ?? calendar.accessRole,
  };
}

/** Gathers events that may be listed again while they change. One that was cancelled in between stays away. */
function collectMonth(owner: string, calendar: CatalogEntry, window: MonthWindow) {
  const events = new Map<string, { event: CachedGoogleEvent; bytes: number }>();
  const cancelled = new Set<string>();
  let size = 0;

  function remove(id: string): void {
    size -= events.get(id)?.bytes ?? 0;
    events.delete(id);
  }

  function add(item: unknown): void {
    const { id, status } = isRecord(item) ? item : {};
    if (!validOpaque(id, 1_024)) throw incompleteAnswer();
    if (status === 'cancelled') {
      cancelled.add(id);
      remove(id);
    }
    if (cancelled.has(id)) return;
    const event = toEvent(item, owner, calendar);
    // Listed again because it has changed: it may have left the month.
    remove(id);
    if (!occursIn(event, window)) return;
    const bytes = Buffer.byteLength(JSON.stringify(event));
    size += bytes;
    events.set(id, { event, bytes });
    if (size > MAX_SNAPSHOT_BYTES) {
      throw new UserError('Календарь Google превышает объём локального кэша за этот месяц.');
    }
  }

  return { events, add, size: () => size };
}

/** Access that changes in the middle of a listing leaves a list that nobody can rely on. */
function nextRole(before: string | undefined, role: unknown): string | undefined {
  if (role === 'none' || role === 'freeBusyReader') {
    throw new UserError(PERMISSION_LOST, { code: 'GOOGLE_CALENDAR_REMOVED' });
  }
  if (!isReadRole(role)) return before;
  if (before !== undefined && before !== role) {
    throw new UserError('Доступ к календарю Google изменился. Повторите обновление.');
  }
  return role;
}
