import type { Vault } from '../../accounts/vault.ts';
import { jsonBytes } from '../../kit/input/json-document.ts';
import type { CatalogEntry } from './google-calendar-entry.ts';
import type { CachedGoogleEvent } from './google-event.ts';

export const MAX_CACHE_BYTES = 25_165_824;
/** Leaves room for the JSON around the rows. */
const MAX_ROWS_BYTES = MAX_CACHE_BYTES - 4_096;
const MAX_CACHED_MONTHS = 12;

export type GoogleCalendarSnapshot = {
  month: string;
  calendarId: string;
  accessRole: string;
  timeZone: string;
  /** This computer's time zone. In another zone, other events belong to the month. */
  systemZone: string;
  events: CachedGoogleEvent[];
  updatedAt: string;
};

/** Stores the last viewed months of Google Calendar. `cacheId` identifies the sign-in that they belong to. */
export function createGoogleCalendarCache(vault: Vault) {
  const cache = {
    clear: vault.clear,
    async read(cacheId: string): Promise<GoogleCalendarSnapshot[]> {
      const { cacheId: storedId, snapshots } = await vault.read();
      return storedId === cacheId && Array.isArray(snapshots) ? snapshots : [];
    },
    /** Drops the months of calendars for which `isKept` returns false. */
    async keepOnly(cacheId: string, isKept: (calendarId: string) => boolean): Promise<void> {
      const rows = await cache.read(cacheId).catch(() => []);
      const kept = rows.filter(({ calendarId }) => isKept(calendarId));
      if (kept.length < rows.length) await cache.write(cacheId, kept);
    },
    /** Stores as many rows as fit, first ones first, and returns them. */
    async write(cacheId: string, rows: readonly GoogleCalendarSnapshot[]): Promise<GoogleCalendarSnapshot[]> {
      const months = new Set<string>();
      let size = 0;
      const kept: GoogleCalendarSnapshot[] = [];
      for (const row of rows) {
        if (!months.has(row.month) && months.size === MAX_CACHED_MONTHS) continue;
        // A row may hold thousands of events, so its size is measured in steps between which other work can run.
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

/** Stored events are invalid if the access rights or the time zone have changed. */
export function validSnapshot(
  row: GoogleCalendarSnapshot,
  calendar: CatalogEntry | undefined,
  zone = row.systemZone,
): calendar is CatalogEntry {
  return (
    row.accessRole === calendar?.accessRole && row.timeZone === calendar.timeZone && row.systemZone === zone
  );
}
