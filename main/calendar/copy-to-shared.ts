import { hash } from 'node:crypto';
import { sameJson } from '../kit/input/json-document.ts';
import { normalizeEvent } from './calendar-events.ts';
import { withoutOutdated } from './event-versions.ts';
import { readable } from './readable.ts';
import type { SharedCalendarHandle, StoredEvent } from './stored-event.ts';

/**
 * Adds local events that the shared calendar lacks. If both have different versions, both are kept, unless one is a
 * later version of the same invitation.
 */
export function copyToShared(
  pending: readonly StoredEvent[],
  { userId, events }: Pick<SharedCalendarHandle, 'userId' | 'events'>,
): { events: StoredEvent[]; copied: number } {
  const byId = new Map<string, StoredEvent>();
  const bySource = new Map<string, StoredEvent>();
  const note = (event: StoredEvent) => {
    byId.set(event.id, event);
    if (event.sourceKey) bySource.set(event.sourceKey, event);
  };
  const joined = withoutOutdated(events, pending);
  for (const event of joined) if (event) note(event);

  let copied = 0;
  for (const event of withoutOutdated(pending, events)) {
    const known = byId.get(event.id) ?? (event.sourceKey ? bySource.get(event.sourceKey) : undefined);
    const copy = known ? differentCopy(event, known, userId) : event;
    if (!copy || (known && byId.has(copy.id))) continue;
    joined.push(copy);
    note(copy);
    copied += 1;
  }
  return { events: joined, copied };
}

function differentCopy(event: StoredEvent, known: StoredEvent, userId: string): StoredEvent | undefined {
  const fields = normalizeEvent(event);
  // Another program may have stored an invalid event.
  const other = readable(() => normalizeEvent(known));
  if (sameJson(fields, other)) return undefined;
  // The id depends only on the content, so repeating the copy finds the same event.
  const { title, start, end, allDay, location, description } = fields;
  const identity = JSON.stringify([userId, event.id, { title, start, end, allDay, location, description }]);
  return { ...fields, id: `calendar-copy-${hash('sha256', identity)}` };
}
