/*
 * Reads calendars and events from Google's REST interface and sends changes to it.
 * `requestCalendar` makes one HTTP request and turns failures into errors for the user, while the
 * listing functions receive an `ask` function and so need no token themselves. Lists run through
 * `pages`, which follows the page tokens, and a month is gathered in a collector where a later
 * copy of an event replaces the earlier one. A listing that exceeds a limit fails as a whole
 * instead of being returned incomplete.
 */
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { readLimited } from '../../sync/service/read-limited.ts';
import { type MonthWindow, occursIn } from '../calendar-events.ts';
import { readable } from '../readable.ts';
import { type CatalogEntry, isEditRole, isReadRole, normalizeCalendar } from './google-calendar-entry.ts';
import { type CachedGoogleEvent, monthBounds, toEvent } from './google-event.ts';
import type { Editing } from './google-event-rights.ts';
import { incompleteAnswer, offline, PERMISSION_LOST, resourceError, UNCERTAIN } from './google-failures.ts';
import { validOpaque } from './google-values.ts';

const BASE = 'https://www.googleapis.com/calendar/v3';
const CALENDARS = '/users/me/calendarList';
const ENTRY_FIELDS = 'id,summary,timeZone,primary,accessRole,deleted';
const LIST_FIELDS = `items(id,summary,summaryOverride,timeZone,primary,accessRole,deleted),nextPageToken`;
const READ_FIELDS = 'id,status,summary,start,end,location,description,htmlLink';
const EVENT_FIELDS = `${READ_FIELDS},etag,locked,eventType`;
const INVITATION_FIELDS = 'attendees(email,self,organizer,resource,responseStatus),organizer(email,self)';
const WRITE_FIELDS = `${EVENT_FIELDS},${INVITATION_FIELDS},recurrence,recurringEventId`;
export const CREATE_FIELDS = `${WRITE_FIELDS},extendedProperties(private)`;
export const DELETE_FIELDS = `${EVENT_FIELDS},organizer(email,self),recurrence,recurringEventId`;
/** The fields that tell whether the user may change an event. */
export const changeFields = ({ keepsCreations }: Editing): string =>
  keepsCreations ? WRITE_FIELDS : `${EVENT_FIELDS},${INVITATION_FIELDS}`;
const DEADLINE_MS = 15_000;
const MAX_PAGE_BYTES = 4_194_304;
const MAX_PAGES = 100;
const MAX_CALENDARS = 1_000;
const MAX_SNAPSHOT_BYTES = 8_388_608;
const MAX_EVENTS = 20_000;

type Parameters = Record<string, string>;
/** Requests a resource from Google. The caller provides the access token. */
export type AskCalendar = (resource: string, parameters: Parameters) => Promise<JsonRecord>;

/** `etag` is the version that the change is based on. */
export type CalendarWrite = { method: 'POST' | 'PATCH' | 'DELETE'; body?: object; etag?: string };
type CalendarRequest = {
  resource: string;
  parameters: Parameters;
  signal: AbortSignal;
  write?: CalendarWrite | undefined;
};

/** The path of a calendar's events, or of one event. */
export const eventsOf = (calendarId: string, eventId?: string): string =>
  ['/calendars', calendarId, 'events', ...(eventId === undefined ? [] : [eventId])]
    .map((part, index) => (index % 2 === 0 ? part : encodeURIComponent(part)))
    .join('/');

export const providerStatus = (error: unknown): unknown =>
  (error as { providerStatus?: unknown } | undefined)?.providerStatus;

/** Sends one request. If the result of a change is unknown, the error says so. */
export async function requestCalendar(
  fetchImpl: typeof fetch,
  accessToken: string,
  { resource, parameters, signal, write }: CalendarRequest,
): Promise<JsonRecord> {
  const { method = 'GET', body: change, etag } = write ?? {};
  // Undefined for reads. For a change, it marks the errors after which Google may or may not have
  // carried the change out.
  const code = write && UNCERTAIN;
  const response = await fetchImpl(`${BASE}${resource}?${new URLSearchParams(parameters)}`, {
    method,
    headers: {
      Authorization: `Bearer ${accessToken}`,
      Accept: 'application/json',
      ...(change && { 'Content-Type': 'application/json' }),
      ...(etag && { 'If-Match': etag }),
    },
    ...(change && { body: JSON.stringify(change) }),
    redirect: 'error',
    signal: AbortSignal.any([signal, AbortSignal.timeout(DEADLINE_MS)]),
  }).catch(() => undefined);
  // A cancelled read ends with the reason of the abort. A cancelled change goes on to the error
  // below, because the request may already have reached Google. The deadline isn't part of
  // `signal`, so a timeout counts as being offline.
  if (!write) signal.throwIfAborted();
  if (!response) throw offline(code);
  const { status } = response;
  // A server error doesn't tell whether the change was made, so it is treated like a lost answer.
  // For a read, the status is handled further below.
  if (write && status >= 500) {
    await response.body?.cancel().catch(() => {});
    throw offline(code);
  }
  // A successful deletion has no body, so it must return before the answer is read as JSON. Any
  // other successful status for a deletion ends as an incomplete answer.
  if (method === 'DELETE' && status === 204) return {};
  const body = await readLimited(response, MAX_PAGE_BYTES).catch(() => undefined);
  if (!write) signal.throwIfAborted();
  // The body may be undefined here if it was too long or unreadable; the status alone still leads
  // to an error. `providerStatus` reads the attached number later.
  if (!response.ok) throw Object.assign(resourceError(status, body), { providerStatus: status });
  if (method === 'DELETE' || !isRecord(body)) throw incompleteAnswer(code);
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
    // A page without `items` counts as empty, and its token is still followed.
    const { items = [] } = page;
    if (!Array.isArray(items)) throw incompleteAnswer();
    // The next page is requested when the consumer asks for it, so an error thrown in the
    // consumer's loop also ends the requests.
    yield { items, page };
    pageToken = page.nextPageToken || undefined;
    if (pageToken === undefined) return;
    // Stops a list whose pages lead back to each other.
    if (!validOpaque(pageToken, 4_096) || seen.has(pageToken)) throw incompleteAnswer();
    seen.add(pageToken);
  } while (seen.size < MAX_PAGES);
  // Reached if the 100th page still names another one. A list that ends exactly on the 100th page
  // has already returned above.
  throw incompleteAnswer();
}

export async function listCalendars(ask: AskCalendar): Promise<CatalogEntry[]> {
  const parameters = { minAccessRole: 'reader', showHidden: 'true', maxResults: '250', fields: LIST_FIELDS };
  const calendars = new Map<string, CatalogEntry>();
  for await (const { items } of pages(ask, CALENDARS, parameters)) {
    for (const item of items) {
      const entry = normalizeCalendar(item);
      // A calendar that appears on two pages is kept once, with its later entry.
      if (entry) calendars.set(entry.id, entry);
    }
    if (calendars.size > MAX_CALENDARS) {
      throw new UserError('В Google слишком много календарей для одного профиля.');
    }
  }
  // The primary calendar comes first, then the names in Russian order. The id decides between
  // equal names, so that the order doesn't depend on the order of Google's answer.
  return [...calendars.values()].sort(
    (one, other) =>
      Number(other.primary) - Number(one.primary) ||
      one.name.localeCompare(other.name, 'ru') ||
      (one.id < other.id ? -1 : 1),
  );
}

/** Undefined if the user may no longer read the calendar. */
export async function findCalendar(ask: AskCalendar, id: string): Promise<CatalogEntry | undefined> {
  const entry = normalizeCalendar(
    await ask(`${CALENDARS}/${encodeURIComponent(id)}`, { fields: ENTRY_FIELDS }),
  );
  // An answer about a calendar with another id is treated like a missing calendar.
  return entry?.id === id ? entry : undefined;
}

type ListedMonth = { events: CachedGoogleEvent[]; size: number; accessRole: string };

/** The events of one calendar in one month. Series are returned as single events. */
export async function listMonth(
  ask: AskCalendar,
  owner: string,
  calendar: CatalogEntry,
  window: MonthWindow,
  editing?: Editing,
): Promise<ListedMonth> {
  // Without an editing role, or if no editing was passed, the shorter list of fields is requested
  // and the attendees are left out.
  const rights = isEditRole(calendar.accessRole) ? editing : undefined;
  const parameters = {
    ...monthBounds(window, calendar.timeZone),
    singleEvents: 'true',
    showDeleted: 'false',
    maxResults: '250',
    timeZone: 'UTC',
    fields: `accessRole,items(${rights ? changeFields(rights) : READ_FIELDS}),nextPageToken`,
    ...(rights && { maxAttendees: '1' }),
  };
  const month = collectMonth((item) => toEvent(item, owner, calendar, editing), window);
  let accessRole: string | undefined;
  for await (const { items, page } of pages(ask, eventsOf(calendar.id), parameters)) {
    // The role is checked before the events of the page are added, so a page that reports lost
    // access contributes nothing.
    accessRole = nextRole(accessRole, page.accessRole);
    items.forEach(month.add);
    // Counted after each page and without duplicates, so exactly 20,000 events are still accepted.
    if (month.events.size > MAX_EVENTS) {
      throw new UserError('Календарь Google содержит слишком много событий за этот месяц.');
    }
  }
  // If no page named a readable role, the role from the calendar list stands.
  return {
    events: [...month.events.values()].map(({ event }) => event),
    size: month.size(),
    accessRole: accessRole ?? calendar.accessRole,
  };
}

/**
 * Collects events from pages that may overlap if events change meanwhile. Cancelled events are dropped. Invalid ones
 * are skipped, because anybody can send them and the others must still be shown.
 */
function collectMonth(read: (item: unknown) => CachedGoogleEvent, window: MonthWindow) {
  const events = new Map<string, { event: CachedGoogleEvent; bytes: number }>();
  const cancelled = new Set<string>();
  let size = 0;

  function add(item: unknown): void {
    const { id, status } = isRecord(item) ? item : {};
    if (!validOpaque(id, 1_024)) return;
    // The earlier copy is taken out before the new one is examined. If a copy of 300 bytes is
    // followed by one of 320, the total is 320 and not 620. If the new copy has moved to another
    // month, the event disappears from this one.
    size -= events.get(id)?.bytes ?? 0;
    events.delete(id);
    // The id is remembered, so that an older copy on a later page doesn't bring the event back.
    if (status === 'cancelled') cancelled.add(id);
    const event = cancelled.has(id) ? undefined : readable(() => read(item));
    if (!event || !occursIn(event, window)) return;
    // Counts UTF-8 bytes, not characters: a Cyrillic letter takes two.
    const bytes = Buffer.byteLength(JSON.stringify(event));
    size += bytes;
    events.set(id, { event, bytes });
    if (size > MAX_SNAPSHOT_BYTES) {
      throw new UserError('Календарь Google превышает объём локального кэша за этот месяц.');
    }
  }

  // `size` is a function because a plain property would keep the value from this moment, which is
  // 0.
  return { events, add, size: () => size };
}

/** If the access rights change while the pages are being read, the result is unreliable. */
function nextRole(before: string | undefined, role: unknown): string | undefined {
  if (role === 'none' || role === 'freeBusyReader') {
    throw new UserError(PERMISSION_LOST, { code: 'GOOGLE_CALENDAR_REMOVED' });
  }
  // A page without a known role changes nothing: "reader", none, "reader" gives "reader", while
  // "reader", none, "writer" fails on the third page.
  if (!isReadRole(role)) return before;
  if (before !== undefined && before !== role) {
    throw new UserError('Доступ к календарю Google изменился. Повторите обновление.');
  }
  return role;
}
