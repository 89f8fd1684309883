import { randomUUID } from 'node:crypto';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import type { CalendarEvent, CalendarImportResult } from '../../shared/calendar/calendar-event.ts';
import { withoutAbsent } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import type { Vault } from '../accounts/vault.ts';
import { MAX_VAULT_BYTES } from '../accounts/vault-data.ts';
import { sameJson } from '../kit/input/json-document.ts';
import { createSerialQueue } from '../kit/waiting/serial-queue.ts';
import type { FileDialogs } from '../shell/desktop-shell.ts';
import { addImported, jsonBytes } from './add-imported.ts';
import {
  displayOrder,
  inDisplayOrder,
  localDay,
  MAX_EVENT_COUNT,
  monthWindow,
  normalizeEvent,
  occursIn,
} from './calendar-events.ts';
import { copyToShared } from './copy-to-shared.ts';
import { hidesOtherEdit, withEdits } from './event-parts.ts';
import { withoutDate, withoutOutdated } from './event-versions.ts';
import { readBoundedFile } from './ics/calendar-file.ts';
import { type createDesktopCalendarSync, MAX_SHARED_BYTES } from './shared-calendar.ts';
import { isReadableEvent, listedEvent, type SharedCalendarHandle, type StoredEvent } from './stored-event.ts';

type Dependencies = {
  /** The document of `calendar.vault`. */
  vault: Vault;
  dialogs: FileDialogs;
  /** Without it all events stay on this computer. */
  shared: ReturnType<typeof createDesktopCalendarSync>;
  now?: () => Date;
};

/** The user's own events. They are stored in the shared calendar of the sync account, or without one in a local file. */
export function createCalendar({ vault, dialogs, shared, now = () => new Date() }: Dependencies) {
  const inTurn = createSerialQueue();
  /** A new event whose saving failed, perhaps only because the answer was lost. */
  let unconfirmed: StoredEvent | undefined;
  /** An event with a change of another device that the user has been told of. Saving again replaces the change. */
  let toldOf: StoredEvent | undefined;

  async function readLocal(): Promise<{ events: StoredEvent[] }> {
    const document = await vault.read();
    return { ...document, events: (document.events as StoredEvent[] | undefined) ?? [] };
  }
  const writeLocal = (document: { events: StoredEvent[] }) => vault.write({ ...document, accounts: [] });

  /** Reads both calendars at the same time, after all queued writes. */
  async function readBoth() {
    await inTurn(() => {});
    return Promise.all([readLocal(), shared.open()]);
  }

  /** Changes the calendar that contains the event. New events go to the shared calendar if there is one. */
  function change<Result>(edit: (events: StoredEvent[], isLocal: boolean) => Result, id?: string) {
    return inTurn(async () => {
      const document = await readLocal();
      const known = id === undefined ? undefined : document.events.find((event) => event.id === id);
      const handle = known && !known.sharedCalendarOwner ? undefined : await shared.open();
      const isShared = handle && (!known || known.sharedCalendarOwner === handle.userId);
      const events = isShared ? handle.events : document.events;
      const result = edit(events, !isShared);
      if (events.length > MAX_EVENT_COUNT) throw calendarFull();
      await (isShared ? handle.save(events) : writeLocal(document));
      return result;
    });
  }

  /** Saving the same event again after a failure reuses its id, because only the answer may have been lost. */
  async function add(event: CalendarEvent): Promise<StoredEvent> {
    const repeated = unconfirmed && sameJson(normalizeEvent(unconfirmed), event) && unconfirmed;
    const added = repeated || { ...event, id: randomUUID() };
    unconfirmed = added;
    await change((events) => {
      if (!events.some((known) => known?.id === added.id)) events.push(added);
    });
    unconfirmed = undefined;
    return added;
  }

  async function importBuffer(content: Uint8Array): Promise<CalendarImportResult> {
    // Loaded on demand, because the parser is large and rarely needed.
    const { parseCalendar } = await import('./ics/parse-calendar.ts');
    const parsed = await parseCalendar(content, now());
    return inTurn(async () => {
      const document = await readLocal();
      const handle = await shared.open();
      const { events } = handle ?? document;
      const maxBytes = handle ? MAX_SHARED_BYTES : MAX_VAULT_BYTES - jsonBytes({ ...document, events: [] });
      // Earlier versions may be in the local calendar, where they were imported before signing in.
      const beside = handle && document.events.filter((event) => event.sharedCalendarOwner !== handle.userId);
      const { added, ...counts } = addImported({ events, maxBytes, beside }, parsed);
      await (handle ? handle.save(events) : writeLocal(document));
      const left = beside && withoutOutdated(document.events, events);
      if (left && left.length < document.events.length) await writeLocal({ ...document, events: left });
      const inOrder = inDisplayOrder(added);
      const today = localDay(now());
      const first = inOrder.find((event) => displayOrder(event).slice(0, 10) >= today) ?? inOrder.at(-1);
      return {
        ...counts,
        added: added.length,
        series: parsed.series,
        ...(first && { firstStart: first.start }),
      };
    });
  }

  const api = {
    async listCalendarEvents({ month, cacheOnly }) {
      const window = monthWindow(month);
      const [{ events }, handle] = await (cacheOnly
        ? Promise.all([readLocal(), shared.lastKnown()])
        : readBoth());
      const local = notCopied(events, handle);
      const ids = new Set(local.map(({ id }) => id));
      const there = handle?.events ?? [];
      const listed = [
        ...withoutOutdated(local, there).map((event) => listedEvent(event, false)),
        ...withoutOutdated(there, local)
          .filter((event) => isReadableEvent(event) && !ids.has(event.id))
          .map((event) => listedEvent(event, true)),
      ];
      return inDisplayOrder(listed.filter((event) => occursIn(event, window)));
    },

    async saveCalendarEvent(input) {
      const edited = normalizeEvent(input);
      const { id } = input;
      if (id === undefined) return add(edited);
      return change((events, isLocal) => {
        const index = events.findIndex((known) => known?.id === id);
        const old = events[index];
        if (!old) throw new UserError('Событие календаря не найдено.');
        const { base } = input;
        if (base && hidesOtherEdit(old, base, edited) && !sameJson(old, toldOf)) {
          toldOf = old;
          throw new UserError(
            'Событие изменилось на другом устройстве. Чтобы оставить вашу версию, сохраните ещё раз.',
          );
        }
        const event = normalizeEvent(base ? withEdits(old, base, edited) : edited);
        const { sourceKey, source, sharedCalendarOwner } = old;
        // After an edit while signed out, the event no longer counts as copied. Otherwise the shared version would
        // hide the edit.
        const isStillCopied = !isLocal || sameJson(normalizeEvent(old), event);
        events[index] = {
          ...event,
          id,
          ...withoutAbsent({ sourceKey, source }),
          ...(sharedCalendarOwner !== undefined && isStillCopied && { sharedCalendarOwner }),
        };
        return { ...event, id };
      }, id);
    },

    async deleteCalendarEvent(id) {
      const deleted = await change((events, isLocal) => {
        const event = events.find((known) => known?.id === id);
        if (!event) throw new UserError('Событие календаря уже удалено.');
        events.splice(0, events.length, ...withoutDate(events, event));
        return { isLocal, versions: [event] };
      }, id);
      // The other calendar may have former versions of the event, which were not listed.
      const remaining = (events: readonly StoredEvent[]) =>
        withoutOutdated(events, deleted.versions).filter((event) => event?.id !== id);
      const handle = await shared.lastKnown();
      const others = deleted.isLocal ? (handle?.events ?? []) : notCopied((await readLocal()).events, handle);
      const left = new Set(remaining(others));
      const former = others.find((event) => !left.has(event));
      if (former) {
        await change((events) => events.splice(0, events.length, ...remaining(events)), former.id);
      }
    },

    async previewCalendarCopy() {
      const [{ events }, handle] = await readBoth();
      const { userId, email } = signedIn(handle);
      return { userId, email, eventCount: events.filter((event) => !event.sharedCalendarOwner).length };
    },

    async copyLocalCalendar(preview) {
      return inTurn(async () => {
        const [document, opened] = await Promise.all([readLocal(), shared.open()]);
        const handle = signedIn(opened);
        if (handle.userId !== preview.userId || handle.email !== preview.email) {
          throw new UserError('Аккаунт Velmora Sync сменился. Выберите копирование снова.');
        }
        const pending = document.events.filter((event) => !event.sharedCalendarOwner);
        if (!Number.isInteger(preview.eventCount) || preview.eventCount < pending.length) {
          throw new UserError('Список локальных событий изменился. Откройте копирование снова.');
        }
        if (pending.length === 0) return { copied: 0, skipped: 0 };
        const { events, copied } = copyToShared(pending, handle);
        if (events.length > MAX_EVENT_COUNT) throw calendarFull();
        // The shared calendar is saved first. If the copy is interrupted before the local events are marked, it can
        // be repeated.
        if (copied > 0) await handle.save(events);
        await writeLocal({
          ...document,
          events: document.events.map((event) =>
            event.sharedCalendarOwner ? event : { ...event, sharedCalendarOwner: handle.userId },
          ),
        });
        return { copied, skipped: pending.length - copied };
      });
    },

    async importCalendarFile() {
      const [path] = await dialogs.open({
        title: 'Открыть файл календаря',
        filters: [{ name: 'iCalendar', extensions: ['ics'] }],
      });
      return path === undefined ? null : importBuffer(await readBoundedFile(path));
    },
  } satisfies Partial<OperationTable>;

  return { api, importBuffer };
}

/** Events that were copied to the open shared calendar are listed from there. */
const notCopied = (events: readonly StoredEvent[], handle: { userId: string } | undefined) =>
  events.filter((event) => !handle || event.sharedCalendarOwner !== handle.userId);

const calendarFull = () => new UserError('Календарь вмещает до 500 событий.');

function signedIn(handle: SharedCalendarHandle | undefined): SharedCalendarHandle & { email: string } {
  if (handle?.email) return { ...handle, email: handle.email };
  throw new UserError('Войдите в Velmora Sync, чтобы скопировать события в общий календарь.');
}
