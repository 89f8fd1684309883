import { withoutAbsent } from '../../shared/records.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { type AutoSyncState, fingerprints } from './account-auto-sync.ts';
import { hasBegunAnew } from './lineage.ts';
import { captureSyncSettings } from './settings/settings-in-copy.ts';
import { hashesOf } from './settings/single-things.ts';
import type { SyncSession } from './sync-session.ts';

/** What this computer and the server copy last agreed on. Nothing: they have never met. */
export type Baselines = Pick<AutoSyncState, 'base' | 'settingsBase' | 'published'>;

/** Those of a session that has ended, or that the user has put on hold. */
export type KeptBaselines = Baselines & {
  ownerId: string;
  dataGeneration?: string;
  revision?: number;
};

/** Without them the next sign-in would take the service's version of a mailbox that was changed here meanwhile. */
export function keepBaselines(profile: ProfileDocument, session: SyncSession): void {
  const { userId, auto, dataGeneration, revision } = session;
  if (!userId || !auto?.base) return;
  profile.syncBaselines = {
    ...baselinesOf(auto),
    ownerId: userId,
    ...withoutAbsent({ dataGeneration, revision }),
  };
}

/** What a new session starts from. `revision` is that of the copy on the service. */
export function firstBaselines(
  profile: ProfileDocument,
  { userId, dataGeneration, revision = 0 }: SyncSession,
): Baselines {
  const { workspaceSync, syncBaselines } = profile;
  const kept = syncBaselines?.ownerId === userId ? syncBaselines : undefined;
  const shared = workspaceSync?.ownerId === userId ? workspaceSync : undefined;
  const known = {
    dataGeneration: kept?.dataGeneration ?? shared?.dataGeneration,
    revision: kept?.revision ?? 0,
  };
  if (hasBegunAnew(known, { dataGeneration, revision })) return resetBaselines(profile);
  return kept ? baselinesOf(kept) : {};
}

/** The data on the service began anew: its version wins, and what is only here waits for its next change. */
function resetBaselines(profile: ProfileDocument): Baselines {
  delete profile.syncCopiesSeen;
  return {
    base: { local: fingerprints(profile.accounts), remote: {} },
    settingsBase: { local: hashesOf(captureSyncSettings(profile)), remote: {} },
    published: true,
  };
}

export const baselinesOf = ({ base, settingsBase, published }: Baselines): Baselines =>
  withoutAbsent({ base, settingsBase, published });
