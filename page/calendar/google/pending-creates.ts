import type {
  GoogleCalendarCreateOperation,
  GoogleCalendarTarget,
} from '../../../shared/calendar/google-calendar.ts';
import { isRecord } from '../../../shared/records.ts';

const PENDING_CALENDAR_CREATES_KEY = 'velmora:pending-google-calendar-creates';
const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

/** An event that was sent to Google without a confirmation. */
export type PendingCreate = GoogleCalendarCreateOperation & { target?: GoogleCalendarTarget };

/** The sync user whose list is stored now. */
let currentOwner: string | undefined;

/** The list survives a reload of the page, but is never shown to another user. */
export function setPendingCreatesOwner(owner: string | undefined): void {
  currentOwner = owner;
  if (read()?.ownerId !== owner) remove();
}

export function pendingCreatesFor(owner: string | undefined): PendingCreate[] {
  const stored = read();
  return owner !== undefined && stored?.ownerId === owner ? stored.operations : [];
}

export function savePendingCreates(owner: string | undefined, operations: readonly PendingCreate[]): void {
  if (owner === undefined || owner !== currentOwner) return;
  if (operations.length === 0) {
    if (read()?.ownerId === owner) remove();
    return;
  }
  try {
    const text = JSON.stringify({ ownerId: owner, operations: operations.map(operationOf) });
    sessionStorage.setItem(PENDING_CALENDAR_CREATES_KEY, text);
  } catch {
    // Without storage the list lasts as long as the dialog.
  }
}

function remove(): void {
  try {
    sessionStorage.removeItem(PENDING_CALENDAR_CREATES_KEY);
  } catch {
    // Without storage there is nothing to remove.
  }
}

function read(): { ownerId: string; operations: PendingCreate[] } | undefined {
  try {
    const stored: unknown = JSON.parse(sessionStorage.getItem(PENDING_CALENDAR_CREATES_KEY) ?? 'null');
    if (!isRecord(stored) || typeof stored.ownerId !== 'string' || !Array.isArray(stored.operations)) return;
    return { ownerId: stored.ownerId, operations: stored.operations.filter(isOperation).map(operationOf) };
  } catch {
    return undefined;
  }
}

function isOperation(value: unknown): value is GoogleCalendarCreateOperation {
  const { connectionId, operationId, calendarId } = isRecord(value) ? value : {};
  return (
    [connectionId, operationId].every((id) => typeof id === 'string' && UUID.test(id)) &&
    typeof calendarId === 'string' &&
    calendarId !== '' &&
    calendarId.length <= 1_024
  );
}

const operationOf = ({ connectionId, calendarId, operationId }: GoogleCalendarCreateOperation) => ({
  connectionId,
  calendarId,
  operationId,
});
