import type { ProfileDocument } from '../profile/profile-document.ts';
import type { AutoSyncState } from './planner/account-auto-sync.ts';
import type { SyncSession } from './sync-session.ts';

/** What this computer and the server copy last agreed on, in a session that has ended. */
export type KeptBaselines = Pick<AutoSyncState, 'base' | 'settingsBase'> & {
  ownerId: string;
  dataGeneration?: string;
};

/** Without them the next sign-in would take the service's version of a mailbox that was changed here meanwhile. */
export function keepBaselines(profile: ProfileDocument, session: SyncSession): void {
  const { userId, auto, dataGeneration } = session;
  if (!userId || !auto?.base) return;
  profile.syncBaselines = {
    ownerId: userId,
    ...(dataGeneration !== undefined && { dataGeneration }),
    base: auto.base,
    ...(auto.settingsBase && { settingsBase: auto.settingsBase }),
  };
}

/** Those that still hold for a new session: the data on the service have not begun anew. */
export function keptBaselines(
  { syncBaselines: kept }: ProfileDocument,
  { userId, dataGeneration }: SyncSession,
): KeptBaselines | undefined {
  if (dataGeneration === undefined || kept?.ownerId !== userId) return undefined;
  // A registration doesn't tell the generation.
  return (kept?.dataGeneration ?? dataGeneration) === dataGeneration ? kept : undefined;
}
