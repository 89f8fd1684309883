import { sameJson } from '../../kit/input/json-document.ts';
import { changeIf } from '../../profile/change-if.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { sameDataKey } from '../session/session-keeper.ts';
import type { SyncSession } from '../session/sync-session.ts';
import { SharedSettingsConflict } from '../settings/settings-conflict.ts';
import { type DocumentClient, DocumentRequestError } from './document-client.ts';
import {
  commitMerge,
  type FetchedDocument,
  type MergePlan,
  noteWrite,
  planMerge,
  type Resolution,
} from './merge-plan.ts';

const MAX_ATTEMPTS = 3;

/** `interrupted`: another session has replaced the one of this run. */
type RunResult = MergePlan | 'interrupted';

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & { client: DocumentClient };

export function createSettingsRun({ load, mutate, client }: Dependencies) {
  /** The last run that had nothing to store. Comparing thousands of settings again takes time. */
  let settled: { profile: ProfileDocument; fetched: FetchedDocument; plan: MergePlan } | undefined;

  /** Returns `outdated` if the profile has changed too much meanwhile. */
  async function attempt(session: SyncSession, resolution?: Resolution): Promise<RunResult | 'outdated'> {
    const isCurrent = (profile: ProfileDocument) =>
      canShareSettings(profile) && sameDataKey(profile.sync, session);
    const fetched = await client.read(session);
    const profile = await load();
    if (!isCurrent(profile)) return 'interrupted';
    if (!resolution && settled?.profile === profile && sameJson(settled.fetched, fetched)) {
      return settled.plan;
    }
    const plan = planMerge(profile, fetched, resolution);
    if (plan.isSettled) {
      settled = { profile, fetched, plan };
      return plan;
    }

    // Sending inside the profile change would block all other changes.
    if (plan.changesDocument) {
      // Recorded first, because the answer may be lost.
      await changeIf(mutate, (current) => isCurrent(current) && noteWrite(current, plan));
      if (!isCurrent(await load())) return 'interrupted';
      await client.write(session, plan.next, fetched.revision);
    }
    const isStored = await changeIf(
      mutate,
      (current) => isCurrent(current) && commitMerge(current, plan, profile),
    );
    return isStored ? plan : 'outdated';
  }

  return async function syncSettings(session: SyncSession, resolution?: Resolution): Promise<RunResult> {
    for (let count = 0; count < MAX_ATTEMPTS; count += 1) {
      try {
        const result = await attempt(session, resolution);
        if (result !== 'outdated') return result;
      } catch (error) {
        if (!(error instanceof DocumentRequestError && error.status === 409)) throw error;
      }
    }
    throw new SharedSettingsConflict();
  };
}

/** Returns whether the session may use the document. The first server copy must be read before. */
export function canShareSettings({ sync, workspaceSync }: ProfileDocument): boolean {
  if (!sync?.token || !sync.userId || !sync.vaultKey || sync.credentialVersion !== 2) return false;
  return !sync.remoteNeedsPull || workspaceSync?.ownerId === sync.userId;
}
