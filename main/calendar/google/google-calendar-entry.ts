/*
 * Checks an entry of Google's calendar list and reduces it to the fields that the rest of the
 * calendar code uses. The role decides first whether the entry is kept at all, and later whether
 * its events can be changed.
 */
import type { GoogleCalendarInfo } from '../../../shared/calendar/google-calendar.ts';
import { isRecord } from '../../../shared/records.ts';
import { namedZone } from '../ics/time-zones.ts';
import { isResourceId, plainText, validOpaque } from './google-values.ts';

const READ_ROLES = ['reader', 'writerWithoutPrivateAccess', 'writer', 'owner'];

/** A calendar that the user may read. */
export type CatalogEntry = Omit<GoogleCalendarInfo, 'canEdit'> & { accessRole: string };

/**
 * A subset of the readable roles: a calendar with `writerWithoutPrivateAccess` is listed but can't
 * be edited.
 */
const EDIT_ROLES: readonly unknown[] = ['writer', 'owner'];
export const isEditRole = (role: unknown): boolean => EDIT_ROLES.includes(role);

export const isReadRole = (role: unknown): role is string =>
  typeof role === 'string' && READ_ROLES.includes(role);

/** Undefined for calendars that were deleted, show only free and busy times, or have no valid id. */
export function normalizeCalendar(entry: unknown): CatalogEntry | undefined {
  if (!isRecord(entry) || entry.deleted || !isReadRole(entry.accessRole)) return undefined;
  const { id, summaryOverride, summary, timeZone, primary, accessRole } = entry;
  if (!isResourceId(id)) return undefined;
  // A missing name or an unknown time zone gets a substitute and doesn't exclude the calendar.
  return {
    id,
    name: plainText(summaryOverride, 200) || plainText(summary, 200) || 'Календарь Google',
    timeZone: validOpaque(timeZone, 100) && namedZone(timeZone) ? timeZone : '',
    primary: primary === true,
    accessRole,
  };
}
