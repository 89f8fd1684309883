import { validDataKey } from '../../shared/sync/recovery-keys.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { askService, type ServiceReply, type ServiceRequest } from './ask-service.ts';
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
  /** Somebody else is signed in than when the request began. */
  ownerChanged(): Error;
  /** The session can't be used, if that is told in other words. */
  unavailable?(): Error;
};

/**
 * Requests to the sync service for a feature of its own. An answer that arrives after a sign-out, or after somebody
 * else has signed in, is never used.
 */
export function createSessionRequests({ load, fetchImpl, needsDataKey, ...rest }: Dependencies) {
  const { isServed = () => true, ownerChanged, unavailable = ownerChanged } = rest;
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

  async function request(session: SyncSession, path: string, options: ServiceRequest): Promise<ServiceReply> {
    await requireSame(session);
    const { token } = session;
    const reply = await askService({ ...options, fetchImpl, address: `${origin}${path}`, token });
    await requireSame(session);
    return reply;
  }

  return { isUsable, requireSession, requireSame, request };
}
