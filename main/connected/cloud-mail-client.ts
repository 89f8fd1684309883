import type { MailAccount } from '../../shared/accounts/account.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { silenceLimit } from '../kit/silence-limit.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { readLimited } from '../sync/read-limited.ts';
import { isExpired } from '../sync/session-keeper.ts';
import { validateSyncOrigin } from '../sync/sync-origin.ts';
import type { SyncSession } from '../sync/sync-session.ts';
import {
  cloudError,
  methodChanged,
  type RequestKind,
  reconnect,
  refusalError,
  signIn,
} from './cloud-mail-errors.ts';

export const CONNECTIONS_PATH = '/v1/mail-connections';
const TIMEOUTS_MS = { gateway: 65_000, discovery: 5_000, mutation: 12_000, ordinary: 12_000 };
/** A large letter goes out before anything can come back. */
const SLOWEST_BYTES_PER_MS = 50;
const MIB = 1024 * 1024;
/** A message of 30 MiB fits into a gateway reply. */
const REPLY_LIMITS = { gateway: 46 * MIB, mutation: 8 * MIB, discovery: 512_000, ordinary: 128_000 };
const REFUSAL_LIMIT = 16_000;

type CloudRequestOptions = {
  method?: 'GET' | 'POST' | 'DELETE';
  body?: object | undefined;
  signal?: AbortSignal | undefined;
  kind?: RequestKind;
};

type Dependencies = Pick<ProfileStore, 'load'> & {
  fetchImpl: typeof fetch;
  syncOrigin?: string | undefined;
  /** Ends the local sync session, which the service no longer knows. */
  invalidateSession(session: SyncSession): Promise<void>;
};

/** Speaks to the part of the sync service that holds sign-ins to mailboxes, always for one user and one session. */
export function createCloudMailClient({ load, fetchImpl, syncOrigin, invalidateSession }: Dependencies) {
  const origin = validateSyncOrigin(syncOrigin);

  const isActive = (session: SyncSession | undefined): session is SyncSession & { token: string } =>
    session?.serverUrl === origin && Boolean(session.token) && !isExpired(session);

  async function request(
    snapshot: SyncSession,
    endpoint: string,
    { method = 'GET', body, signal, kind }: CloudRequestOptions = {},
  ): Promise<unknown> {
    if (!isActive(snapshot)) throw signIn();
    const content = body && JSON.stringify(body);
    const sendingMs = (content?.length ?? 0) / SLOWEST_BYTES_PER_MS;
    const limit = silenceLimit(TIMEOUTS_MS[kind ?? 'ordinary'] + sendingMs, signal);
    // Whole letters come only through the gateway.
    const onData = kind === 'gateway' ? limit.onData : undefined;
    let response: Response | undefined;
    try {
      response = await fetchImpl(`${origin}${CONNECTIONS_PATH}${endpoint}`, {
        method,
        headers: {
          Authorization: `Bearer ${snapshot.token}`,
          'Content-Type': 'application/json',
          'X-Velmora-Mail-Methods': '1',
        },
        ...(content && { body: content }),
        redirect: 'error',
        credentials: 'omit',
        cache: 'no-store',
        signal: limit.signal,
      }).catch(connectionLost);
      const { status } = response;
      if (status === 204) return undefined;
      if (response.ok) {
        return await readLimited(response, REPLY_LIMITS[kind ?? 'ordinary'], onData).catch(connectionLost);
      }
      // An older service that has nothing to do with mail.
      if (kind === 'discovery' && (status === 404 || status === 405)) return undefined;
      const refusal = await readLimited(response, REFUSAL_LIMIT).catch(() => undefined);
      if (status === 401) {
        const ended = invalidateSession(snapshot);
        // The user waits for a letter, not for the end of a session.
        if (kind === 'gateway') ended.catch(() => {});
        else await ended;
        throw signIn();
      }
      const code = isRecord(refusal) && typeof refusal.error === 'string' ? refusal.error : '';
      throw refusalError(status, code, kind);
    } finally {
      limit.end();
      if (response && !response.bodyUsed) await response.body?.cancel().catch(() => {});
    }
  }

  async function requireSession(): Promise<SyncSession> {
    const { sync } = await load();
    if (!isActive(sync) || sync.legacyCopy) throw signIn();
    return sync;
  }

  /** Nothing that was learned under one session may be used under another. */
  function checkSession({ sync }: ProfileDocument, snapshot: SyncSession, ownerId = snapshot.userId): void {
    const isSame = isActive(sync) && sync.token === snapshot.token;
    if (!isSame || (sync.userId && ownerId && sync.userId !== ownerId)) throw signIn();
  }

  /** The mailbox is still the caller's: same connection, same way to sign in, and not waiting for the user. */
  function checkCurrentMethod(profile: ProfileDocument, snapshot: SyncSession, account: MailAccount): void {
    const expected = account.cloudConnection;
    checkSession(profile, snapshot, expected?.ownerId);
    const stored = profile.accounts.find(({ id }) => id === account.id);
    const connection = stored?.cloudConnection;
    const isSame =
      expected !== undefined &&
      connection !== undefined &&
      connection.id === expected.id &&
      connection.ownerId === expected.ownerId &&
      stored?.provider === account.provider &&
      (connection.methodEpoch ?? 0) === (expected.methodEpoch ?? 0);
    if (!isSame) throw methodChanged();
    if (connection.status !== 'connected') throw reconnect();
  }

  return { origin, isActive, request, requireSession, checkSession, checkCurrentMethod };
}

export type CloudMailClient = ReturnType<typeof createCloudMailClient>;

function connectionLost(cause: unknown): never {
  // An answer that came whole and can't be read.
  if (cause instanceof UserError) throw cause;
  const text = 'Не удалось связаться с Velmora Sync. Проверьте подключение к интернету.';
  throw Object.assign(cloudError(text, 'MAIL_CLOUD_UNAVAILABLE'), { cause });
}
