import { isRecord } from '../../../shared/records.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { AccountSyncContext } from '../account-sync-context.ts';
import type { DataKeys } from './data-key.ts';
import type { SaveSession } from './save-session.ts';
import { isUsableSession, sameSession } from './session-keeper.ts';
import { createUpkeep } from './session-upkeep.ts';
import type { SyncSession } from './sync-session.ts';

/** Hands the data key to services that keep keys, or requests it again if the sign-in couldn't get it. */
export function createManagedKeyRefresh(
  { request, current, origin }: AccountSyncContext,
  { manageDataKey }: DataKeys,
  saveSession: SaveSession,
) {
  const refresh = createUpkeep(async (session) => {
    const reply = await request(session, '/v1/account', { allowMissing: true });
    const { managedDataKeys, user, dataKey } = isRecord(reply) ? reply : {};
    if (managedDataKeys !== true || !isRecord(user) || user.id !== session.userId) return false;
    const known: SyncSession = { ...session, managedDataKeys };
    const settled = await manageDataKey(known, dataKey);
    if (!sameJson(settled, known)) await saveSession(settled, ({ sync }) => sameSession(sync, session));
    return true;
  });

  return async function refreshManagedDataKey(): Promise<void> {
    const session = await current();
    if (isUsableSession(session, origin) && session.userId && !session.managedDataKey) await refresh(session);
  };
}
