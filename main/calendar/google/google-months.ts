/*
 * Supplies one month of events for the selected calendars, either from the cache or after a
 * download from Google. A refresh downloads outside the queue, then commits in a queued step that
 * updates the calendar list, merges the new rows into the cache and builds the result. Both ways
 * end in the same function, which filters the rows, adjusts rights and sorts. The shared
 * controller marks the newest refresh: starting another aborts the previous one, which then
 * returns the cached month without reporting its own failure.
 */
import type { GoogleCalendarEvent } from '../../../shared/calendar/google-calendar.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { displayOrder, type MonthWindow, monthWindow } from '../calendar-events.ts';
import {
  type GoogleCalendarCache,
  type GoogleCalendarSnapshot,
  MAX_CACHE_BYTES,
  validSnapshot,
} from './google-calendar-cache.ts';
import { type AskCalendar, findCalendar, listCalendars, listMonth } from './google-calendar-client.ts';
import { type CatalogEntry, isEditRole } from './google-calendar-entry.ts';
import type { GoogleCalendarConnection, GoogleConnection, LocalGoogleState } from './google-connection.ts';
import { type CachedGoogleEvent, shownEvent } from './google-event.ts';
import type { Editing } from './google-event-rights.ts';
import { APP_PERMISSION_LOST, PERMISSION_LOST } from './google-failures.ts';

const AT_ONCE = 4;
/**
 * Stays 8 MiB below the limit of the cache, so the events of one month can't take all of it.
 */
const MAX_EVENTS_BYTES = MAX_CACHE_BYTES - 8_388_608;
const SHOWN_FAILURES = 5;

type LocalGoogleMonth = {
  state: LocalGoogleState;
  events: GoogleCalendarEvent[];
  stale: boolean;
  updatedAt?: string;
  error?: string;
};
/**
 * Maps a calendar's name to its message, in the order in which the failures were recorded.
 */
type Failures = Map<string, string>;
type Download = { rows: GoogleCalendarSnapshot[]; catalog: Map<string, CatalogEntry>; failures: Failures };

const systemZone = () => new Intl.DateTimeFormat().resolvedOptions().timeZone;
const needsSignIn = (error: unknown) => errorCode(error) === 'GOOGLE_CALENDAR_SIGNIN_REQUIRED';

/** The months of the selected calendars, first from this computer and then from Google. */
export function createGoogleMonths({
  connection,
  cache,
}: {
  connection: GoogleConnection;
  cache: GoogleCalendarCache;
}) {
  const { step, current, state, write } = connection;
  let running: AbortController | undefined;

  // Must run inside a step, as it combines the live connection with the cache. `known` passes rows
  // that the caller already holds and saves a read.
  async function monthResult(
    month: string,
    problem?: string,
    known?: readonly GoogleCalendarSnapshot[],
  ): Promise<LocalGoogleMonth> {
    const now = state();
    const present = current();
    const withError = (error: string | undefined) => (error === undefined ? {} : { error });
    if (!present || now.status !== 'connected' || now.selectedIds.length === 0) {
      return { state: now, events: [], stale: problem !== undefined, ...withError(problem) };
    }
    let error = problem;
    const rows =
      known ??
      (await cache.read(present.cacheId).catch(() => {
        // An earlier problem takes precedence over this message.
        error ??= 'Не удалось открыть сохранённые события Google. Обновите повестку.';
        return [];
      }));
    const calendars = new Map(present.calendars.map((calendar) => [calendar.id, calendar]));
    const zone = systemZone();
    // The cache may hold other months, calendars no longer selected and rows that don't fit the
    // present calendar or system time zone. None of them may be shown.
    const own = rows.filter(
      (row) =>
        row.month === month &&
        present.selectedIds.includes(row.calendarId) &&
        validSnapshot(row, calendars.get(row.calendarId), zone),
    );
    // ISO times sort as text, so the first is the oldest: of 09:40 and 10:05 on one day, 09:40 is
    // reported. Without rows the field is left out.
    const [updatedAt] = own.map((row) => row.updatedAt).sort();
    // The month also counts as stale if a selected calendar has no valid row, for example with
    // three selected and only two rows.
    return {
      state: now,
      events: inOrder(
        own.flatMap(({ calendarId: id, accessRole, events }) => {
          const name = calendars.get(id)?.name ?? '';
          return events.map((event) => shownEvent(withRightsOf(now, accessRole, event), { id, name }));
        }),
      ),
      stale: error !== undefined || own.length !== present.selectedIds.length,
      ...(updatedAt !== undefined && { updatedAt }),
      ...withError(error),
    };
  }

  async function refresh(month: string): Promise<LocalGoogleMonth> {
    const window = monthWindow(month);
    running?.abort();
    const job = new AbortController();
    running = job;
    try {
      const started = await step(() => (state().status === 'connected' ? current() : undefined));
      // While this waited for its step, a newer refresh or stop may have aborted it.
      if (!started || job.signal.aborted) return await step(() => monthResult(month));
      const ask = connection.ask(started, job.signal);
      const download = await downloadMonth(ask, started, month, window, connection.editing());
      return await step(() => commit(month, started, job, download));
    } catch (error) {
      // Must be read before the abort below, which would make every failure look like a deliberate
      // stop.
      const wasStopped = job.signal.aborted;
      // If one download fails, others of its batch may still be running. This ends their requests.
      job.abort();
      return await step(() => afterFailure(month, error, wasStopped || running !== job));
    } finally {
      // A newer refresh may have put its own controller here, and that one must stay.
      if (running === job) running = undefined;
    }
  }

  async function commit(
    month: string,
    { cacheId }: GoogleCalendarConnection,
    job: AbortController,
    { rows, catalog, failures }: Download,
  ): Promise<LocalGoogleMonth> {
    const present = current();
    // The connection may have been replaced during the download. Its rows then belong to another
    // cache and are discarded.
    if (job.signal.aborted || present?.cacheId !== cacheId) return monthResult(month);
    const calendars = [...catalog.values()];
    // Starts from the present selection, not the one at the start, so a choice made during the
    // download survives. Calendars missing from the catalog are deselected.
    const selectedIds = present.selectedIds.filter((id) => catalog.has(id));
    if (JSON.stringify(calendars) !== JSON.stringify(present.calendars)) {
      await write({ ...present, calendars, selectedIds });
    }
    // An unreadable cache counts as empty and is rebuilt from the new rows.
    const before = await cache.read(cacheId).catch(() => []);
    const renewed = new Set(rows.map(({ calendarId }) => calendarId));
    // Only rows that were downloaded again are replaced. If A was renewed for June and B failed,
    // A's old June row goes, while A's July and B's June rows stay if still selected and valid.
    const kept = before.filter(
      (row) =>
        selectedIds.includes(row.calendarId) &&
        validSnapshot(row, catalog.get(row.calendarId)) &&
        !(row.month === month && renewed.has(row.calendarId)),
    );
    // Nothing was added or dropped, so the cache needs no write.
    if (rows.length === 0 && kept.length === before.length)
      return monthResult(month, summarizeErrors(failures), kept);
    const stored = await cache.write(cacheId, [...rows, ...kept]);
    // Rows are compared by identity, so the cache must return the same objects that it was given.
    // A new row missing from them didn't fit.
    if (rows.some((row) => !stored.includes(row))) {
      failures.set('Google Календарь', 'Месяц превысил объём локального кэша.');
    }
    return monthResult(month, summarizeErrors(failures), stored);
  }

  async function afterFailure(month: string, error: unknown, wasStopped: boolean): Promise<LocalGoogleMonth> {
    if (wasStopped) return monthResult(month);
    if (needsSignIn(error) && current()) {
      // Without permission the cached events have to go as well. allSettled lets both actions
      // finish even if one fails, and a failure is then reported.
      const ended = await Promise.allSettled([connection.requireNewSignIn(), cache.clear()]);
      if (ended.some(({ status }) => status === 'rejected')) {
        return monthResult(month, `${APP_PERMISSION_LOST} Не удалось очистить данные Google на диске.`);
      }
    }
    return monthResult(month, messageOf(error));
  }

  return {
    stop: () => running?.abort(),
    async saved(month: string): Promise<LocalGoogleMonth> {
      // The window isn't used. The call lets a month that can't be parsed fail before a step is
      // queued.
      monthWindow(month);
      return step(() => monthResult(month));
    },
    refresh,
  };
}

/** Adjusts a stored event to the current rights, which may have been revoked since. */
function withRightsOf(
  { canEdit, eventConnectionId }: LocalGoogleState,
  accessRole: string,
  { editRef, invitation, deleteRef, ...event }: CachedGoogleEvent,
): CachedGoogleEvent {
  const isEditor = isEditRole(accessRole);
  // Each right is taken out above and put back only if it still applies. A right that the stored
  // event lacks is never added.
  return {
    ...event,
    ...(canEdit && editRef && { editRef }),
    ...(canEdit && isEditor && invitation && { invitation }),
    ...(eventConnectionId && isEditor && deleteRef && { deleteRef }),
  };
}

async function downloadMonth(
  ask: AskCalendar,
  { sub, selectedIds, calendars }: GoogleCalendarConnection,
  month: string,
  window: MonthWindow,
  editing: Editing | undefined,
): Promise<Download> {
  // If the list itself can't be read, the whole refresh fails, not just one calendar.
  const catalog = new Map((await listCalendars(ask)).map((calendar) => [calendar.id, calendar]));
  const failures: Failures = new Map();
  const rows: GoogleCalendarSnapshot[] = [];
  const zone = systemZone();
  let total = 0;
  for (const { id, name } of calendars) {
    // The name comes from the stored connection, since the new list no longer has this calendar.
    if (selectedIds.includes(id) && !catalog.has(id)) failures.set(name, PERMISSION_LOST);
  }

  async function download(calendar: CatalogEntry): Promise<void> {
    const { id, name, timeZone } = calendar;
    try {
      const { events, size, accessRole } = await listMonth(ask, sub, calendar, window, editing);
      // The role that came with the events replaces the listed one, so the catalog and the row
      // agree.
      catalog.set(id, { ...calendar, accessRole });
      // There is no await between this test and the addition, so parallel downloads can't both
      // claim the same space. A smaller calendar may still fit after one was refused.
      if (total + size > MAX_EVENTS_BYTES) {
        throw new UserError('Месяц превысил объём локального кэша. Выберите меньше календарей.');
      }
      total += size;
      const updatedAt = new Date().toISOString();
      rows.push({ month, calendarId: id, accessRole, timeZone, systemZone: zone, events, updatedAt });
    } catch (error) {
      // Missing permission concerns the whole account, so it ends the refresh. Other errors affect
      // only this calendar.
      if (needsSignIn(error)) throw error;
      const isGone = await isLost(ask, id, error);
      // Removal from the catalog makes commit deselect the calendar and drop its rows.
      if (isGone) catalog.delete(id);
      failures.set(name, isGone ? PERMISSION_LOST : messageOf(error));
    }
  }

  const chosen = selectedIds.flatMap((id) => catalog.get(id) ?? []);
  // Ten calendars are loaded as four, four and two. Each group waits for the slowest of the one
  // before.
  for (let index = 0; index < chosen.length; index += AT_ONCE) {
    await Promise.all(chosen.slice(index, index + AT_ONCE).map(download));
  }
  return { rows, catalog, failures };
}

/** A calendar that can't be opened may only be unavailable. It counts as lost if the account's list no longer has it. */
async function isLost(ask: AskCalendar, id: string, error: unknown): Promise<boolean> {
  const code = errorCode(error);
  if (code === 'GOOGLE_CALENDAR_REMOVED') return true;
  // Other errors, such as a lost network, say nothing about the calendar, so it stays selected.
  if (code !== 'GOOGLE_CALENDAR_MISSING' && code !== 'GOOGLE_CALENDAR_FORBIDDEN') return false;
  try {
    return (await findCalendar(ask, id)) === undefined;
  } catch (lookupError) {
    if (needsSignIn(lookupError)) throw lookupError;
    return errorCode(lookupError) === 'GOOGLE_CALENDAR_MISSING';
  }
}

function summarizeErrors(failures: Failures): string | undefined {
  const lines = [...failures].slice(0, SHOWN_FAILURES).map(([name, text]) => `${name}. ${text}`);
  // Seven failures give five lines and a last one that counts the other two.
  const others = failures.size - lines.length;
  if (others > 0) lines.push(`Других календарей с ошибками: ${others}.`);
  return lines.length > 0 ? lines.join('\n') : undefined;
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

function inOrder(events: GoogleCalendarEvent[]): GoogleCalendarEvent[] {
  // The id breaks ties, so events with equal display order keep the same sequence after each
  // refresh.
  const keyed = events.map((event) => ({ event, key: `${displayOrder(event)} ${event.id}` }));
  return keyed.sort((one, other) => (one.key < other.key ? -1 : 1)).map(({ event }) => event);
}
