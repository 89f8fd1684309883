import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { SEAL_BYTES } from '../kit/sealing/sealed-bytes.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { type DocumentKind, openDocument, sealDocument } from '../sync/sealing/sealed-document.ts';
import { createSessionRequests } from '../sync/service/session-requests.ts';
import { connectionFailure } from '../sync/service/transport-problem.ts';
import { sameDataKey } from '../sync/session/session-keeper.ts';
import type { SyncSession } from '../sync/session/sync-session.ts';
import { MAX_EVENT_COUNT } from './calendar-events.ts';
import type { SharedCalendarHandle, StoredEvent } from './stored-event.ts';

const DEADLINE_MS = 15_000;
const MAX_REPLY_BYTES = 6_291_456;
const UNREACHED = 'Не удалось подключиться к общему календарю. Повторите попытку.';

const MAX_SEALED_BYTES = 4_194_304;
export const MAX_SHARED_BYTES = MAX_SEALED_BYTES - SEAL_BYTES;

const CALENDAR: DocumentKind = {
  purpose: 'velmora-mail:shared-calendar:v1',
  maxBytes: MAX_SEALED_BYTES,
  tooLarge: () => new UserError('Данные календаря превышают допустимый размер.'),
  unreadable: (cause) => new UserError('Не удалось открыть календарь.', { cause }),
};

type Dependencies = Pick<ProfileStore, 'load'> & { origin: string; fetchImpl: typeof fetch };

/** The calendar that the devices of a sync account share. It is sealed, so the service can't read it. */
export function createDesktopCalendarSync({ load, origin, fetchImpl }: Dependencies) {
  const { isUsable, requireSame, request } = createSessionRequests({
    load,
    origin,
    fetchImpl,
    needsDataKey: true,
    ownerChanged: () => new UserError('Аккаунт синхронизации изменился. Откройте календарь снова.'),
  });
  /** The service's last answer in this run. `events` is missing if the account has no shared calendar. */
  let known: { session: SyncSession; events?: readonly StoredEvent[] } | undefined;

  async function ask(session: SyncSession, body?: object): Promise<JsonRecord | undefined> {
    const reply = await request(session, '/v1/calendar', {
      method: body ? 'PUT' : 'GET',
      body,
      timeoutMs: DEADLINE_MS,
      maxBytes: MAX_REPLY_BYTES,
    });
    if (reply.ok) return isRecord(reply.value) ? reply.value : {};
    if (reply.status === 0) throw connectionFailure(reply.problem, UNREACHED);
    if (!body && (reply.status === 404 || reply.status === 405)) return undefined;
    throw new Refusal(refusalText(reply.status));
  }

  return {
    /** Undefined if nobody is signed in or the account has no shared calendar. */
    async open(): Promise<SharedCalendarHandle | undefined> {
      const { sync: session } = await load();
      const reply = isUsable(session) ? await ask(session) : undefined;
      if (!session || reply?.sharedCalendar !== true) {
        known = session && { session };
        return undefined;
      }
      const events = (await openDocument(CALENDAR, session, reply)) ?? [];
      if (!isCalendar(events)) throw CALENDAR.unreadable();
      const baseRevision = Number(reply.revision);
      await requireSame(session);
      known = { session, events: [...events] };
      return {
        events,
        userId: session.userId ?? '',
        email: session.email,
        async save(changed) {
          const revision = baseRevision + 1;
          const payload = await sealDocument(CALENDAR, session, revision, changed);
          const stored = await ask(session, { baseRevision, payload }).catch(async (error: unknown) => {
            // If only the answer was lost, repeating the change would create the event twice, so the stored version
            // is compared.
            const now = error instanceof Refusal ? undefined : await ask(session).catch(() => undefined);
            if (now?.payload === payload) return now;
            throw error;
          });
          if (stored?.revision !== revision) throw new UserError('Сервер не подтвердил запись календаря.');
          known = { session, events: [...changed] };
        },
      };
    },

    /**
     * The version last read or written in this run. Before the first answer only the owner is known, which tells
     * which local events are copies of shared ones.
     */
    async lastKnown(): Promise<Pick<SharedCalendarHandle, 'events' | 'userId'> | undefined> {
      const { sync } = await load();
      if (!isUsable(sync)) return undefined;
      const { events } = known && sameDataKey(sync, known.session) ? known : { events: [] };
      return events && { events: [...events], userId: sync.userId ?? '' };
    },
  };
}

const isCalendar = (document: unknown): document is StoredEvent[] =>
  Array.isArray(document) && document.length <= MAX_EVENT_COUNT;

/** The service has answered and refused. */
class Refusal extends UserError {}

function refusalText(status: number): string {
  if (status === 401) return 'Сессия календаря завершилась. Войдите в Velmora Sync снова.';
  if (status === 409) return 'Календарь изменился на другом устройстве. Откройте его снова.';
  return 'Не удалось обновить общий календарь.';
}
