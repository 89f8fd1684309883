import { createCalendarCipher } from '../../shared/calendar/calendar-cipher.ts';
import { isRecord } from '../../shared/records.ts';
import { isSecretText } from '../../shared/text.ts';
import { UserError } from '../../shared/user-error.ts';
import { readLimited } from '../sync/read-limited.ts';
import { SYNC_ORIGIN, validateSyncOrigin } from '../sync/sync-origin.ts';
import type { SyncSession } from '../sync/sync-session.ts';
import type { SharedCalendarHandle, StoredEvent } from './stored-event.ts';

const DEADLINE_MS = 15_000;
const MAX_REPLY_BYTES = 6_291_456;

type Dependencies = {
  readSession(): Promise<SyncSession | undefined>;
  origin?: string;
  fetchImpl: typeof fetch;
};
type UsableSession = SyncSession & { userId: string; vaultKey: string; token: string };

/** The calendar that the sync account shares between devices, sealed so that its service can't read it. */
export function createDesktopCalendarSync({ readSession, origin = SYNC_ORIGIN, fetchImpl }: Dependencies) {
  const address = `${validateSyncOrigin(origin)}/v1/calendar`;

  let known: { session: UsableSession; events: readonly StoredEvent[] } | undefined;

  /** A sign-out or another user meanwhile: nothing that was read may be used. */
  async function requireSame(before: UsableSession): Promise<void> {
    if (!(await isStill(before))) {
      throw new UserError('Аккаунт синхронизации изменился. Откройте календарь снова.');
    }
  }

  async function isStill(before: UsableSession): Promise<boolean> {
    const now = usableSession(await readSession(), origin);
    return (
      now !== undefined &&
      (['token', 'userId', 'vaultKey'] as const).every((name) => now[name] === before[name])
    );
  }

  async function request(
    session: UsableSession,
    body?: object,
  ): Promise<Record<string, unknown> | undefined> {
    await requireSame(session);
    const response = await fetchImpl(address, {
      method: body ? 'PUT' : 'GET',
      headers: {
        Authorization: `Bearer ${session.token}`,
        ...(body && { 'Content-Type': 'application/json' }),
      },
      ...(body && { body: JSON.stringify(body) }),
      redirect: 'error',
      credentials: 'omit',
      cache: 'no-store',
      signal: AbortSignal.timeout(DEADLINE_MS),
    }).catch((cause: unknown) => {
      throw new UserError('Не удалось подключиться к общему календарю. Повторите попытку.', { cause });
    });
    try {
      await requireSame(session);
      if (!body && (response.status === 404 || response.status === 405)) return undefined;
      if (!response.ok) throw new Refusal(refusalText(response.status));
      const reply = await readLimited(response, MAX_REPLY_BYTES);
      await requireSame(session);
      return isRecord(reply) ? reply : {};
    } finally {
      if (!response.bodyUsed) await response.body?.cancel().catch(() => {});
    }
  }

  return {
    /** Nothing when nobody is signed in, or the account has no shared calendar. */
    async open(): Promise<SharedCalendarHandle | undefined> {
      const session = usableSession(await readSession(), origin);
      const reply = session && (await request(session));
      if (!session || reply?.sharedCalendar !== true) {
        known = undefined;
        return undefined;
      }
      const { userId, vaultKey, email } = session;
      const cipher = createCalendarCipher(userId, vaultKey);
      const events = (await cipher.open(reply.revision, reply.payload)) as StoredEvent[];
      const baseRevision = Number(reply.revision);
      await requireSame(session);
      known = { session, events: [...events] };
      return {
        events,
        userId,
        email,
        async save(changed) {
          const revision = baseRevision + 1;
          const payload = await cipher.seal(revision, changed);
          const stored = await request(session, { baseRevision, payload }).catch(async (error: unknown) => {
            // When only the answer was lost, repeating the change would put a new event there twice.
            const now = error instanceof Refusal ? undefined : await request(session).catch(() => undefined);
            if (now?.payload === payload) return now;
            throw error;
          });
          if (stored?.revision !== revision) throw new UserError('Сервер не подтвердил запись календаря.');
          known = { session, events: [...changed] };
        },
      };
    },

    /** What was last read or written in this run, as long as the same user is signed in. */
    async lastKnown(): Promise<Pick<SharedCalendarHandle, 'events' | 'userId'> | undefined> {
      if (!known || !(await isStill(known.session))) return undefined;
      return { events: [...known.events], userId: known.session.userId };
    },
  };
}

/** The service has answered, and the answer is no. */
class Refusal extends UserError {}

function usableSession(session: SyncSession | undefined, origin: string): UsableSession | undefined {
  const { serverUrl, credentialVersion, legacyCopy, dataKeyLocked, userId, vaultKey, token, expiresAt } =
    session ?? {};
  const isUsable =
    serverUrl === origin &&
    credentialVersion === 2 &&
    !legacyCopy &&
    !dataKeyLocked &&
    userId &&
    [vaultKey, token].every(isSecretText) &&
    !(Number.isFinite(expiresAt) && Number(expiresAt) <= Date.now());
  return isUsable ? (session as UsableSession) : undefined;
}

function refusalText(status: number): string {
  if (status === 401) return 'Сессия календаря завершилась. Войдите в Velmora Sync снова.';
  if (status === 409) return 'Календарь изменился на другом устройстве. Откройте его снова.';
  return 'Не удалось обновить общий календарь.';
}
