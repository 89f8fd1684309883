import { isRecord } from '../../../shared/records.ts';
import { changeIf } from '../../profile/change-if.ts';
import type { AccountSyncContext } from '../account-sync-context.ts';
import { keepBaselines } from '../server-copy/baselines.ts';
import { checkRemote } from '../server-copy/server-copy.ts';
import { type DataKeys, preservedDataKey } from './data-key.ts';
import type { SaveSession } from './save-session.ts';
import { isUsableSession, keepDataKey, sameSession } from './session-keeper.ts';
import { createUpkeep } from './session-upkeep.ts';

type Dependencies = {
  context: AccountSyncContext;
  dataKeys: DataKeys;
  saveAuthenticatedSession: SaveSession;
};

/** Hands the data key to services that keep keys, or requests it again if the sign-in couldn't get it. */
export function createManagedKeyRefresh({ context, dataKeys, saveAuthenticatedSession }: Dependencies) {
  const { load, mutate, request, current, counters } = context;

  const refresh = createUpkeep(async (session) => {
    const generation = counters.authGeneration;
    const profile = await load();
    const reply = await request(session, '/v1/account', { allowMissing: true });
    const { managedDataKeys, user, dataKey } = isRecord(reply) ? reply : {};
    if (managedDataKeys !== true || !isRecord(user) || user.id !== session.userId) return false;
    const candidate = preservedDataKey(profile, session);
    const settled = await dataKeys.manageDataKey({ ...session, managedDataKeys: true }, dataKey, candidate);
    const { managedDataKey, dataKeyLocked, dataKeyUnavailable } = settled;
    const isUnsettled = !managedDataKey && !dataKeyLocked && !dataKeyUnavailable;
    if ((isUnsettled && session.managedDataKeys) || counters.authGeneration !== generation) return true;
    if (managedDataKey && settled.vaultKey !== session.vaultKey) {
      const remote = checkRemote(await request(settled, '/v1/vault'));
      await saveAuthenticatedSession(settled, remote, generation, session.token);
      return true;
    }
    await changeIf(mutate, (changed) => {
      const { sync } = changed;
      if (!sync || !sameSession(sync, session) || counters.authGeneration !== generation) return false;
      sync.managedDataKeys = true;
      if (managedDataKey) {
        sync.managedDataKey = true;
        delete changed.syncRecoveryKey;
      } else if (dataKeyLocked || dataKeyUnavailable) {
        keepDataKey(changed, sync, candidate);
        if (dataKeyLocked) sync.dataKeyLocked = true;
        if (dataKeyUnavailable) sync.dataKeyUnavailable = true;
        keepBaselines(changed, sync);
        delete sync.vaultKey;
        delete sync.auto;
      }
      return true;
    });
    return true;
  });

  return async function refreshManagedDataKey(): Promise<void> {
    const session = await current();
    if (isUsableSession(session, context.origin) && session.userId && !session.managedDataKey) {
      await refresh(session);
    }
  };
}
