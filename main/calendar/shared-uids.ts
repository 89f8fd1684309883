import { hash } from 'node:crypto';
import { partHashes } from './event-parts.ts';
import type { EventSource, ImportedEvent, ParsedCalendar } from './ics/parse-calendar.ts';
import type { StoredEvent } from './stored-event.ts';

/**
 * Some senders use one UID for several events, such as both flights of a booking. Here each of them gets a UID of its own,
 * which depends on the title.
 */
export function withOwnUids(parsed: ParsedCalendar, stored: readonly StoredEvent[]): ParsedCalendar {
  const singles = parsed.covered.flatMap(({ single }) => (single?.source.uid ? [single] : []));
  const inFile = Map.groupBy(singles, ({ source }) => source.uid);
  const inCalendar = Map.groupBy(stored, ({ source }) => source?.uid);
  const renamed = new Map<ImportedEvent | undefined, ImportedEvent>();
  for (const event of singles) {
    const { title, source } = event;
    const identity = JSON.stringify([source.uid, title]);
    const uid = hash('sha256', identity, 'base64url');
    const sharesUid = isAnotherEvent(event, inFile.get(source.uid) ?? [], inCalendar.get(source.uid) ?? []);
    if (!sharesUid && !inCalendar.has(uid)) continue;
    renamed.set(event, { ...event, sourceKey: hash('sha256', identity), source: { ...source, uid } });
  }
  return {
    ...parsed,
    events: parsed.events.map((event) => renamed.get(event) ?? event),
    covered: parsed.covered.map((one) => ({ ...one, uid: renamed.get(one.single)?.source.uid ?? one.uid })),
  };
}

/**
 * Whether the event isn't a version of those with the same UID. None in the calendar has its title, and the file uses the UID
 * for several titles, or the event is on another day and not numbered as a change.
 */
function isAnotherEvent(
  event: ImportedEvent,
  inFile: readonly ImportedEvent[],
  inCalendar: readonly StoredEvent[],
): boolean {
  const titleHash = (hashes = '') => hashes.split(' ')[0];
  const title = titleHash(partHashes(event));
  if (inCalendar.some(({ source }) => titleHash(source?.fields) === title)) return false;
  if (inFile.some((other) => other.title !== event.title)) return true;

  const numberOf = ({ version }: EventSource) => version.split(' ')[1] ?? '';
  const isNoChangeOf = ({ source, start }: StoredEvent) =>
    start.slice(0, 10) !== event.start.slice(0, 10) &&
    source !== undefined &&
    numberOf(event.source) <= numberOf(source);
  return inCalendar.length > 0 && inCalendar.every(isNoChangeOf);
}
