import { isRecord } from '../../../shared/records.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import { changeIf } from '../../profile/change-if.ts';
import type { AccountSyncContext } from '../account-sync-context.ts';
import { withCopyState } from '../server-copy/server-copy.ts';
import type { DataKeys } from './data-key.ts';
import type { SaveSession } from './save-session.ts';
import { isUsableSession, sameSession } from './session-keeper.ts';
import { createUpkeep } from './session-upkeep.ts';
import type { SyncSession } from './sync-session.ts';

/** Hands the data key to services that keep keys, or requests it again if the sign-in couldn't get it. */
export function createManagedKeyRefresh(
  { mutate, request, current, origin }: AccountSyncContext,
  { manageDataKey }: DataKeys,
  saveSession: SaveSession,
) {
  /** Notes whether the service keeps the key, and no more: a paused sync stays paused, and a review open. */
  async function noteKeyState(session: SyncSession): Promise<void> {
    const { managedDataKeys, managedDataKey, dataKeyLocked, dataKeyUnavailable } = session;
    await changeIf(mutate, (profile) => {
      if (!profile.sync || !sameSession(profile.sync, session)) return false;
      Object.assign(profile.sync, { managedDataKeys, managedDataKey, dataKeyLocked, dataKeyUnavailable });
      if (managedDataKey) delete profile.syncRecoveryKey;
      return true;
    });
  }

  const refresh = createUpkeep(async (session) => {
    const reply = await request(session, '/v1/account', { allowMissing: true });
    const { managedDataKeys, user, dataKey } = isRecord(reply) ? reply : {};
    if (managedDataKeys !== true || !isRecord(user) || user.id !== session.userId) return false;
    const settled = await manageDataKey({ ...session, managedDataKeys }, dataKey);
    if (settled.vaultKey !== session.vaultKey) {
      await saveSession(await withCopyState(settled, request), ({ sync }) => sameSession(sync, session));
    } else if (!sameJson(settled, session)) {
      await noteKeyState(settled);
    }
    return true;
  });

  return async function refreshManagedDataKey(): Promise<void> {
    const session = await current();
    if (isUsableSession(session, origin) && session.userId && !session.managedDataKey) await refresh(session);
  };
}
