import type { ProfileStore } from '../../profile/profile-document.ts';
import { isUsableSession, sameDataKey, sameSession } from '../session/session-keeper.ts';
import type { SyncSession } from '../session/sync-session.ts';
import { askService, type ServiceReply, type ServiceRequest } from './ask-service.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  origin: string;
  fetchImpl: typeof fetch;
  /** Further requirements of the feature. */
  isServed?: (session: SyncSession) => boolean;
  /** True if the feature's data are sealed, so that the session needs an unchanged data key. */
  needsDataKey?: boolean;
  /** The error if another user has signed in since the request began. */
  ownerChanged(): Error;
  /** The feature's own error for an unusable session. */
  unavailable?(): Error;
};

/** Sends a feature's requests. Answers that arrive after a sign-out or another user's sign-in are discarded. */
export function createSessionRequests({ load, origin, fetchImpl, needsDataKey, ...rest }: Dependencies) {
  const { isServed = () => true, ownerChanged, unavailable = ownerChanged } = rest;
  const isSame = needsDataKey ? sameDataKey : sameSession;

  const isUsable = (session: SyncSession | undefined): session is SyncSession =>
    isUsableSession(session, origin) &&
    (!needsDataKey || (session.userId !== undefined && session.vaultKey !== undefined)) &&
    isServed(session);

  async function requireUsable(isOwn: (session: SyncSession) => boolean): Promise<SyncSession> {
    const { sync = {} } = await load();
    if (!isOwn(sync)) throw ownerChanged();
    if (!isUsable(sync)) throw unavailable();
    return sync;
  }

  /** Returns the session if it belongs to the user that the page shows. */
  const requireSession = (owner: unknown) =>
    requireUsable(({ userId }) => Boolean(userId) && userId === owner);
  const requireSame = (session: SyncSession) => requireUsable((now) => isSame(now, session));

  async function request(session: SyncSession, path: string, options: ServiceRequest): Promise<ServiceReply> {
    await requireSame(session);
    const { token } = session;
    const reply = await askService({ ...options, fetchImpl, address: `${origin}${path}`, token });
    await requireSame(session);
    return reply;
  }

  return { isUsable, requireSession, requireSame, request };
}
