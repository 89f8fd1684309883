import { validDataKey } from '../../shared/sync/recovery-keys.ts';
import { UserError } from '../../shared/user-error.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { askService, codeOf, type ServiceRequest } from './ask-service.ts';
import { isUsableSession, sameDataKey, sameSession } from './session-keeper.ts';
import { validateSyncOrigin } from './sync-origin.ts';
import type { SyncSession } from './sync-session.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  origin: string;
  fetchImpl: typeof fetch;
  /** What else a session needs for this feature. */
  isServed?: (session: SyncSession) => boolean;
  /** What travels is sealed: the session must have its data key, and keep it. */
  needsDataKey?: boolean;
  failures: {
    /** Somebody else is signed in than when the request began. */
    ownerChanged(): Error;
    /** The same, seen only after the request had left: what was asked for may have been done. */
    ownerChangedMeanwhile?(cause: Error): Error;
    /** No usable session, no connection, or an answer that can't be read. */
    unavailable(): Error;
    timedOut?(cause: unknown): Error;
    /** The service can't be reached. */
    unreachable?(cause: unknown): Error;
    /** Its answer is too long, or no JSON. */
    unreadable?(cause: Error): Error;
  };
};

/** A refusal carries the code that the service gave for it, if it gave one. */
type SessionReply =
  { ok: true; value: unknown } | { ok: false; status: number; error: string; value: unknown };

/**
 * Requests to the sync service for a feature of its own. An answer that arrives after a sign-out, or after somebody
 * else has signed in, is never used.
 */
export function createSessionRequests({ load, fetchImpl, failures, needsDataKey, ...rest }: Dependencies) {
  const { ownerChanged, unavailable, unreachable = unavailable, unreadable = unavailable } = failures;
  const { timedOut = unreachable, ownerChangedMeanwhile = (cause: Error) => cause } = failures;
  const { isServed = () => true } = rest;
  const origin = validateSyncOrigin(rest.origin);
  const isSame = needsDataKey ? sameDataKey : sameSession;

  function isUsable(session: SyncSession | undefined): session is SyncSession {
    const hasKey =
      !needsDataKey || (session?.userId && !session.dataKeyLocked && validDataKey(session.vaultKey));
    return isUsableSession(session, origin) && Boolean(hasKey) && isServed(session);
  }

  /** The session of the user for whom the page asks. */
  async function requireSession(owner: unknown): Promise<SyncSession> {
    const { sync } = await load();
    if (!sync?.userId || sync.userId !== owner) throw ownerChanged();
    if (!isUsable(sync)) throw unavailable();
    return sync;
  }

  async function requireSame(session: SyncSession): Promise<void> {
    const { sync } = await load();
    if (!isSame(sync, session)) throw ownerChanged();
    if (!isUsable(sync)) throw unavailable();
  }

  async function request(session: SyncSession, path: string, options: ServiceRequest): Promise<SessionReply> {
    await requireSame(session);
    const { ok, status, value, problem } = await askService({
      ...options,
      fetchImpl,
      address: `${origin}${path}`,
      token: session.token,
      recheck: () =>
        requireSame(session).catch((cause: Error) => {
          throw ownerChangedMeanwhile(cause);
        }),
    });
    if (problem instanceof DOMException && problem.name === 'TimeoutError') throw timedOut(problem);
    if (status === 0) throw unreachable(problem);
    if (!ok) return { ok, status, error: codeOf(value), value };
    if (problem !== undefined)
      throw problem instanceof UserError ? unreadable(problem) : unreachable(problem);
    return { ok, value };
  }

  return { isUsable, requireSession, requireSame, request };
}
