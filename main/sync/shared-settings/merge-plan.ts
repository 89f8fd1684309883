import { hash } from 'node:crypto';
import { publicAccountGroups } from '../../../shared/accounts/account-group.ts';
import { entriesBeside, isLeftOut } from '../../kit/json-changes.ts';
import { sameJson, stableJson } from '../../kit/json-document.ts';
import { membersOf, type ProfileDocument } from '../../profile/profile-document.ts';
import { accountRefs } from '../../settings/mailbox-scope.ts';
import { hasBegunAnew, readLineage, setBackTo, withNext, withWrite } from '../lineage.ts';
import { changeUnasked } from '../own-changes.ts';
import { joinSameGroups } from '../settings/account-groups.ts';
import { idOf, type Participants } from '../settings/setting-contract.ts';
import { changedSettings, type Decide, mergeForBoth, mergeSections } from '../settings/setting-sections.ts';
import { SharedSettingsConflict, type Side } from '../settings/settings-conflict.ts';
import { captureSyncSettings } from '../settings/settings-in-copy.ts';
import { hashesOf } from '../settings/settings-plan.ts';
import { settingsInDocument, type WorkspaceProjection } from '../settings/synced-settings.ts';
import type { Way } from '../settings/three-way.ts';
import { agreedInCopy } from './agreed-in-copy.ts';
import type { WorkspaceDocument } from './sealed-settings.ts';
import {
  applyNative,
  isSharedAlike,
  projectNative,
  projectRemote,
  resetLocalGroupIds,
  SHARED_SETTINGS,
  withoutSupersededLegacySettings,
} from './settings-in-document.ts';
import type { SharedSettingsRecord, UnansweredWrites } from './shared-settings-record.ts';

export type FetchedDocument = { revision: number; document: WorkspaceDocument };
/** The user's choice, and the conflict that it is for. */
export type Resolution = { side: Side; fingerprint: string };

export type MergePlan = Participants & {
  /** True if the service's data were reset. The old settings of this computer must not fill the new document. */
  isReset: boolean;
  /** This computer's settings after the merge. */
  merged: WorkspaceProjection;
  conflict: SharedSettingsConflict | undefined;
  next: WorkspaceDocument;
  /** The agreement after the plan is carried out. */
  record: SharedSettingsRecord;
  changesProfile: boolean;
  changesDocument: boolean;
  isSettled: boolean;
  /** Stored before the document is sent. */
  write: UnansweredWrites['writes'][number];
};

export function planMerge(
  stored: ProfileDocument,
  { revision, document }: FetchedDocument,
  resolution?: Resolution,
): MergePlan {
  const participants = participantsOf(stored, revision);
  const { refs, isReset } = participants;
  const mailboxes = new Set(refs.values());
  const theirs = projectRemote(document, mailboxes);
  const profile = { ...stored };
  joinSameGroups(profile, theirs.accountGroups ?? [], refs);
  const record = profile.workspaceSync;
  const lineage = readLineage(document.lineage);
  const setBack = isReset ? undefined : setBackTo(record ?? {}, { revision, lineage });
  const { writes = [] } = profile.sharedSettingsUnanswered ?? {};
  const arrived = writes.findLast(({ mark }) => lineage.includes(mark));
  const remembered = isReset || setBack ? {} : (arrived?.own ?? record?.applied ?? {});
  // A client that doesn't know a setting omits all of it, which isn't a deletion.
  const known = Object.fromEntries(Object.entries(remembered).filter(([name]) => name in document));
  // A mailbox that was removed here and added again has no agreement yet.
  const accounts = Object.fromEntries([...refs].map(([accountId, id]) => [id, accountId]));
  const agreedFor = [...mailboxes].filter((id) => !record?.accounts || record.accounts[id] === accounts[id]);
  const base = setBack === 'known' ? theirs : projectRemote(known, new Set(agreedFor));
  const native = projectNative(profile, participants);
  const own = withoutSupersededLegacySettings(profile, refs, { base, own: native, theirs });
  const versions = { base, own, theirs };
  const copied = agreedInCopy(profile, refs, document);
  const isUnread = (way: Way) => isLeftOut(document, theirs, way);
  const beside = { own: entriesBeside(membersOf(profile), own), theirs: entriesBeside(document, theirs) };

  function merge(answer?: Side): Merged {
    if (isReset) return { own: theirs, theirs, open: [] };
    // At the first merge the service's version wins.
    const isFirst = !record && !answer;
    const decide: Decide = (given, way, isFull) => {
      if (!isFull) {
        const { base: agreed, own: here, theirs: there } = setBack ? given : copied.knowing(given, way);
        if (sameJson(here, there) || sameJson(there, agreed)) return 'own';
        if (sameJson(here, agreed) || isFirst) return 'theirs';
      }
      if (!answer) return 'open';
      return answer === 'windows' ? 'own' : 'theirs';
    };
    return mergeForBoth(SHARED_SETTINGS, versions, { isFirst, isUnread, beside }, decide);
  }
  const { own: here, theirs: there, conflict } = settleConflict(merge, resolution);
  // Storing an agreement now would make the rest of the older document look like changes.
  if (conflict && setBack) throw conflict;
  const next = changedSettings(document, SHARED_SETTINGS, theirs, there);
  const deleted = isReset ? [] : copied.deleted();
  if (deleted.length > 0) next.deletedInCopy = deleted;
  // Fails if the result can't be stored here, before anything is sent.
  const after = { ...profile };
  applyNative(after, here, participants);

  const agreedWith = (ours: WorkspaceProjection) =>
    mergeSections(
      SHARED_SETTINGS,
      { base, own: ours, theirs: there },
      { side: 'base', choose: (found) => (sameJson(found.own, found.theirs) ? found.own : found.base) },
    );
  // The former settings of disconnected mailboxes stay, because these may be connected again.
  const former: WorkspaceProjection = record?.applied ?? { appearance: {} };
  const applied = isReset
    ? theirs
    : changedSettings(former, SHARED_SETTINGS, projectRemote(former, mailboxes), agreedWith(here));
  const changesProfile = !isSharedAlike(stored, after);
  const changesDocument = !sameJson(next, document);
  // Other clients keep unknown members, so the marks survive their writes.
  const mark = hash('sha256', stableJson([revision, next])).slice(0, 16);
  if (changesDocument) next.lineage = withNext(lineage, mark);
  // Groups that others deleted stay for local mailboxes.
  const decided = new Set(here.accountGroups?.map(idOf));
  const localGroupIds = publicAccountGroups(after)
    .map(idOf)
    .filter((id) => participants.localGroupIds.has(id) || !decided.has(id));
  const { userId = '', dataGeneration } = profile.sync ?? {};
  const agreed: SharedSettingsRecord = {
    ownerId: userId,
    applied,
    accounts: { ...(!isReset && record?.accounts), ...accounts },
    revision: changesDocument ? revision + 1 : revision,
    ...(next.lineage !== undefined && { lineage: readLineage(next.lineage) }),
    ...(dataGeneration !== undefined && { dataGeneration }),
    ...(localGroupIds.length > 0 && { localGroupIds }),
  };
  return {
    ...participants,
    merged: here,
    conflict,
    next,
    record: agreed,
    changesProfile,
    changesDocument,
    isSettled: !changesDocument && !changesProfile && sameJson(record, agreed),
    write: { mark, own: agreedWith(own) },
  };
}

type Merged = ReturnType<typeof mergeForBoth<WorkspaceProjection>>;

/** Applies the user's choice if it is for this conflict. */
function settleConflict(
  merge: (answer?: Side) => Merged,
  resolution: Resolution | undefined,
): Merged & { conflict: SharedSettingsConflict | undefined } {
  const found = merge();
  if (found.open.length === 0) return { ...found, conflict: undefined };
  const fingerprint = hash('sha256', stableJson(found.open));
  if (resolution?.fingerprint === fingerprint) return { ...merge(resolution.side), conflict: undefined };
  const labels = found.open.map(
    ({ way: [name] }) => settingsInDocument[name as keyof WorkspaceProjection].label,
  );
  return { ...found, conflict: new SharedSettingsConflict(fingerprint, [...new Set(labels)]) };
}

/** Stores the result of a plan. Returns false if the profile has changed; the next plan recognises the write. */
export function commitMerge(profile: ProfileDocument, plan: MergePlan, before: ProfileDocument): boolean {
  const { sync } = profile;
  if (!sameJson(before.workspaceSync, profile.workspaceSync) || !isSharedAlike(before, profile)) return false;
  changeUnasked(profile, () => {
    joinSameGroups(profile, plan.merged.accountGroups ?? [], plan.refs);
    applyNative(profile, plan.merged, plan);
  });
  if (plan.isReset && sync?.auto?.settingsBase) {
    sync.auto.settingsBase = { ...sync.auto.settingsBase, local: hashesOf(captureSyncSettings(profile)) };
  }
  profile.workspaceSync = plan.record;
  delete profile.sharedSettingsUnanswered;
  return true;
}

/** Records the write, so that a later run can recognise it. Returns false if it is already recorded. */
export function noteWrite(profile: ProfileDocument, { write }: MergePlan): boolean {
  const { writes = [] } = profile.sharedSettingsUnanswered ?? {};
  if (writes.some(({ mark }) => mark === write.mark)) return false;
  profile.sharedSettingsUnanswered = { writes: withWrite(writes, write) };
  return true;
}

function participantsOf(
  profile: ProfileDocument,
  revision: number,
): Participants & Pick<MergePlan, 'isReset'> {
  const { sync, workspaceSync: record } = profile;
  if (record && record.ownerId !== sync?.userId) throw new SharedSettingsConflict();
  // A computer that has never shared settings contributes its own, even after a reset.
  const isReset = Boolean(record && hasBegunAnew(record, { dataGeneration: sync?.dataGeneration, revision }));
  const refs = accountRefs(profile, isReset);
  const localGroupIds = isReset ? resetLocalGroupIds(profile, refs) : new Set(record?.localGroupIds);
  return { refs, localGroupIds, isReset };
}
