import type { Vault } from '../../accounts/vault.ts';
import { jsonBytes } from '../../kit/json-document.ts';
import type { CatalogEntry } from './google-calendar-entry.ts';
import type { CachedGoogleEvent } from './google-event.ts';

export const MAX_CACHE_BYTES = 25_165_824;
/** What stands around the rows needs some room too. */
const MAX_ROWS_BYTES = MAX_CACHE_BYTES - 4_096;
const MAX_CACHED_MONTHS = 12;

/** One month of one calendar as it was downloaded. */
export type GoogleCalendarSnapshot = {
  month: string;
  calendarId: string;
  accessRole: string;
  timeZone: string;
  /** Of this computer: by another clock other events belong to the month. */
  systemZone: string;
  events: CachedGoogleEvent[];
  updatedAt: string;
};

/** The months of Google Calendar that were looked at last. `cacheId` names the sign-in that they belong to. */
export function createGoogleCalendarCache(vault: Vault) {
  const cache = {
    clear: vault.clear,
    async read(cacheId: string): Promise<GoogleCalendarSnapshot[]> {
      const { cacheId: storedId, snapshots } = await vault.read();
      return storedId === cacheId && Array.isArray(snapshots) ? snapshots : [];
    },
    /** Drops the months of all other calendars. */
    async keepOnly(cacheId: string, isKept: (calendarId: string) => boolean): Promise<void> {
      const rows = await cache.read(cacheId).catch(() => []);
      const kept = rows.filter(({ calendarId }) => isKept(calendarId));
      if (kept.length < rows.length) await cache.write(cacheId, kept);
    },
    /** Keeps as many of the rows as there is room for, the first ones first, and answers those. */
    async write(cacheId: string, rows: readonly GoogleCalendarSnapshot[]): Promise<GoogleCalendarSnapshot[]> {
      const months = new Set<string>();
      let size = 0;
      const kept: GoogleCalendarSnapshot[] = [];
      for (const row of rows) {
        if (!months.has(row.month) && months.size === MAX_CACHED_MONTHS) continue;
        // A row may hold thousands of events, and the window's calls must not wait for all of them.
        const bytes = (await jsonBytes(row)).length + 1;
        if (size + bytes > MAX_ROWS_BYTES) continue;
        months.add(row.month);
        size += bytes;
        kept.push(row);
      }
      await vault.write({ accounts: [], cacheId, snapshots: kept });
      return kept;
    },
  };
  return cache;
}

export type GoogleCalendarCache = ReturnType<typeof createGoogleCalendarCache>;

/** Events that were read with other rights, or cut to the month by another clock, are not those of today. */
export function validSnapshot(
  row: GoogleCalendarSnapshot,
  calendar: CatalogEntry | undefined,
  zone = row.systemZone,
): calendar is CatalogEntry {
  return (
    row.accessRole === calendar?.accessRole && row.timeZone === calendar.timeZone && row.systemZone === zone
  );
}
