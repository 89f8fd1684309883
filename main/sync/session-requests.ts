import { isRecord } from '../../shared/records.ts';
import { isSecretText } from '../../shared/text.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { readLimited } from './read-limited.ts';
import { isExpired } from './session-keeper.ts';
import { validateSyncOrigin } from './sync-origin.ts';
import type { SyncSession } from './sync-session.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  origin: string;
  fetchImpl: typeof fetch;
  /** What else a session needs for this feature. */
  isServed?: (session: SyncSession) => boolean;
  failures: {
    /** Somebody else is signed in than when the request began. */
    ownerChanged(): Error;
    /** No usable session, no connection, or an answer that can't be read. */
    unavailable(): Error;
    timedOut?(): Error;
    /** The service can't be reached. */
    unreachable?(): Error;
    /** Its answer is too long, or no JSON. */
    unreadable?(cause: unknown): Error;
  };
  maxRefusalBytes?: number;
};

type ServiceRequest = {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  path: string;
  body?: object;
  headers?: Record<string, string>;
  timeoutMs: number;
  maxBytes: number;
  /** A deletion that answers something. */
  hasAnswer?: true;
};
/** A refusal carries the code that the service gave for it, if it gave one. */
type ServiceReply = { ok: true; value: unknown } | { ok: false; status: number; error: string };

/**
 * Requests to the sync service for a feature of its own. An answer that arrives after a sign-out, or after somebody
 * else has signed in, is never used.
 */
export function createSessionRequests({ load, fetchImpl, isServed = () => true, ...rest }: Dependencies) {
  const { maxRefusalBytes = 8_192 } = rest;
  const { ownerChanged, unavailable, unreachable = unavailable, unreadable = unavailable } = rest.failures;
  const { timedOut = unreachable } = rest.failures;
  const origin = validateSyncOrigin(rest.origin);

  function isUsable(session: SyncSession): boolean {
    const { serverUrl, credentialVersion, legacyCopy, token } = session;
    const isCurrentForm = serverUrl === origin && credentialVersion === 2 && !legacyCopy;
    return isCurrentForm && isSecretText(token) && !isExpired(session) && isServed(session);
  }

  /** The session of the user for whom the page asks. */
  async function requireSession(owner: unknown): Promise<SyncSession> {
    const { sync = {} } = await load();
    if (!sync.userId || sync.userId !== owner) throw ownerChanged();
    if (!isUsable(sync)) throw unavailable();
    return sync;
  }

  async function requireSame({ userId, token }: SyncSession): Promise<void> {
    const { sync = {} } = await load();
    if (sync.userId !== userId || sync.token !== token) throw ownerChanged();
    if (!isUsable(sync)) throw unavailable();
  }

  async function request(session: SyncSession, options: ServiceRequest): Promise<ServiceReply> {
    const { method, path, body, headers, timeoutMs, maxBytes } = options;
    await requireSame(session);
    const deadline = AbortSignal.timeout(timeoutMs);
    const failure = () => (deadline.aborted ? timedOut() : unreachable());
    const response = await fetchImpl(`${origin}${path}`, {
      method,
      headers: {
        Authorization: `Bearer ${session.token}`,
        ...headers,
        ...(body && { 'Content-Type': 'application/json' }),
      },
      ...(body && { body: JSON.stringify(body) }),
      redirect: 'error',
      signal: deadline,
    }).catch(() => undefined);
    try {
      await requireSame(session);
      if (!response) throw failure();
      const { ok, status } = response;
      if (ok && method === 'DELETE' && !options.hasAnswer) return { ok, value: undefined };
      const read = await readLimited(response, ok ? maxBytes : maxRefusalBytes).then(
        (value) => ({ value }),
        (cause: unknown) => ({ value: undefined, cause }),
      );
      await requireSame(session);
      if (deadline.aborted) throw timedOut();
      if (!ok) return { ok, status, error: isRecord(read.value) ? String(read.value.error) : '' };
      if ('cause' in read) throw unreadable(read.cause);
      return { ok, value: read.value };
    } finally {
      if (response && !response.bodyUsed) await response.body?.cancel().catch(() => {});
    }
  }

  return { isUsable, requireSession, requireSame, request };
}
