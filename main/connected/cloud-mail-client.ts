import type { MailAccount } from '../../shared/accounts/account.ts';
import { UserError } from '../../shared/user-error.ts';
import { isSameConnection } from '../accounts/mailbox-identity.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { askService } from '../sync/service/ask-service.ts';
import { validateSyncOrigin } from '../sync/service/sync-origin.ts';
import { isUsableSession, sameSession, type UsableSession } from '../sync/session/session-keeper.ts';
import type { SyncSession } from '../sync/session/sync-session.ts';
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
/** Extends the timeout, because a large letter has to be uploaded before the service can answer. */
const SLOWEST_BYTES_PER_MS = 50;
const MIB = 1024 * 1024;
/** Enough for a message of 30 MiB in a gateway reply. */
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
  /** Ends the local sync session after the service has rejected it. */
  invalidateSession(session: SyncSession): Promise<void>;
};

/**
 * Sends requests to the part of the sync service that keeps mailbox sign-ins. Each request belongs to one user and
 * one session.
 */
export function createCloudMailClient({ load, fetchImpl, syncOrigin, invalidateSession }: Dependencies) {
  const origin = validateSyncOrigin(syncOrigin);

  const isUsable = (session: SyncSession | undefined): session is UsableSession =>
    isUsableSession(session, origin);

  async function request(
    snapshot: SyncSession,
    endpoint: string,
    { method = 'GET', body, signal, kind = 'ordinary' }: CloudRequestOptions = {},
  ): Promise<unknown> {
    if (!isUsable(snapshot)) throw signIn();
    const content = body && JSON.stringify(body);
    const reply = await askService({
      fetchImpl,
      address: `${origin}${CONNECTIONS_PATH}${endpoint}`,
      token: snapshot.token,
      method,
      headers: { 'Content-Type': 'application/json', 'X-Velmora-Mail-Methods': '1' },
      body: content,
      signal,
      timeoutMs: TIMEOUTS_MS[kind] + (content?.length ?? 0) / SLOWEST_BYTES_PER_MS,
      // Only gateway replies contain whole letters.
      mayTakeLonger: kind === 'gateway',
      maxBytes: REPLY_LIMITS[kind],
      maxRefusalBytes: REFUSAL_LIMIT,
    });
    if (reply.ok) return reply.value;
    const { status, error, problem, retryAt } = reply;
    if (status === 0) throw connectionLost(problem);
    // An older service without mailbox connections.
    if (kind === 'discovery' && (status === 404 || status === 405)) return undefined;
    if (status === 401) {
      const ended = invalidateSession(snapshot);
      // A user who opens a letter shouldn't have to wait for the session to end.
      if (kind === 'gateway') ended.catch(() => {});
      else await ended;
      throw signIn();
    }
    throw Object.assign(refusalError(status, error, kind), { retryAt });
  }

  async function requireSession(): Promise<SyncSession> {
    const { sync } = await load();
    if (!isUsable(sync)) throw signIn();
    return sync;
  }

  /** Refuses results that were requested under another session or user. */
  function checkSession({ sync }: ProfileDocument, snapshot: SyncSession, ownerId?: string): void {
    const isOther = sync?.userId && ownerId && sync.userId !== ownerId;
    if (!isUsable(sync) || !sameSession(sync, snapshot) || isOther) throw signIn();
  }

  /** Checks that the mailbox still has the same connection and sign-in and doesn't need a new sign-in by the user. */
  function checkCurrentMethod(profile: ProfileDocument, snapshot: SyncSession, account: MailAccount): void {
    checkSession(profile, snapshot, account.cloudConnection?.ownerId);
    const stored = profile.accounts.find(({ id }) => id === account.id);
    if (!isSameConnection(stored, account)) throw methodChanged();
    if (stored?.cloudConnection?.status !== 'connected') throw reconnect();
  }

  return { origin, isUsable, request, requireSession, checkSession, checkCurrentMethod };
}

export type CloudMailClient = ReturnType<typeof createCloudMailClient>;

function connectionLost(cause: unknown): Error {
  // The answer arrived but was invalid, which is not a connection problem.
  if (cause instanceof UserError) return cause;
  const text = 'Не удалось связаться с Velmora Sync. Проверьте подключение к интернету.';
  return Object.assign(cloudError(text, 'MAIL_CLOUD_UNAVAILABLE'), { cause });
}
