import { hash } from 'node:crypto';
import { publicAccountGroups } from '../../../shared/accounts/account-group.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import { sameJson, stableJson } from '../../kit/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { accountRefs } from '../../settings/mailbox-scope.ts';
import { hasBegunAnew, readLineage, setBackTo, withNext, withWrite } from '../lineage.ts';
import { changeUnasked } from '../own-changes.ts';
import { idOf, type MailboxRefs, type Participants } from '../settings/setting-contract.ts';
import { SharedSettingsConflict, type Side } from '../settings/settings-conflict.ts';
import { captureSyncSettings } from '../settings/settings-in-copy.ts';
import { hashesOf } from '../settings/single-things.ts';
import { settingsInDocument, type WorkspaceProjection } from '../settings/synced-settings.ts';
import { createChoice, type Versions } from '../settings/three-way.ts';
import { agreedInCopy } from './agreed-in-copy.ts';
import type { WorkspaceDocument } from './sealed-settings.ts';
import {
  applyNative,
  isSharedAlike,
  type Merged,
  mergeShared,
  projectNative,
  projectRemote,
  remoteState,
  resetLocalGroupIds,
  withoutSupersededLegacySettings,
} from './settings-in-document.ts';
import type { SharedSettingsRecord, UnansweredWrites } from './shared-settings-record.ts';

export type FetchedDocument = { revision: number; document: WorkspaceDocument };
/** A side that the user chose, and the conflict that it was chosen for. */
export type Resolution = { side: Side; fingerprint: string };

export type MergePlan = Participants & {
  /** The service's data began anew. What this computer remembers of them must not fill the new document. */
  isReset: boolean;
  /** This computer's settings after the merge. */
  merged: WorkspaceProjection;
  /** What the user is to choose. */
  conflict: SharedSettingsConflict | undefined;
  next: WorkspaceDocument;
  /** What both sides have agreed on once the plan is carried out. */
  record: SharedSettingsRecord;
  changesProfile: boolean;
  changesDocument: boolean;
  isSettled: boolean;
  /** To be noted before it is written. */
  write: UnansweredWrites['writes'][number];
};

export function planMerge(
  profile: ProfileDocument,
  fetched: FetchedDocument,
  resolution?: Resolution,
): MergePlan {
  const participants = participantsOf(profile, fetched.revision);
  const { refs, isReset } = participants;
  const mailboxes = new Set(refs.values());
  const { revision, document } = fetched;
  const native = projectNative(profile, participants);
  const record = profile.workspaceSync;
  const lineage = readLineage(document.lineage);
  const stored = { revision, isEmpty: revision === 0, lineage, hasAllMarks: true };
  const setBack = isReset ? undefined : setBackTo(record ?? {}, stored);
  const theirs = projectRemote(document, mailboxes);
  const { writes = [] } = profile.sharedSettingsUnanswered ?? {};
  const arrived = writes.findLast(({ mark }) => lineage.includes(mark));
  const remembered = isReset || setBack ? undefined : (arrived?.own ?? record?.applied);
  const base = setBack === 'known' ? theirs : agreedSettings(remembered, record?.accounts, refs);
  const own = withoutSupersededLegacySettings(profile, refs, { base, own: native, theirs });
  const versions = { base, own, theirs };
  const copied = agreedInCopy(profile, refs, document);

  function merge(preferred?: Side): Merged {
    if (isReset) return { merged: theirs, open: [] };
    // Whoever joins the others takes their version where only one can stand.
    const isFirst = !record && !preferred;
    const side = isFirst ? 'browser' : preferred;
    const choice = createChoice(side);
    const choose = setBack ? choice : copied.knowing(choice);
    return mergeShared(versions, { preferred: side, isFirst, choose });
  }
  const { merged, open, conflict } = settleConflict(merge, versions, resolution);
  // Once anything had been agreed on, the next run would take the rest of an older document for news.
  if (conflict && setBack) throw conflict;
  // What the user is to choose stays as it is on both sides. Everything else travels meanwhile.
  const withOpen = (settings: WorkspaceProjection, undecided: WorkspaceProjection): WorkspaceProjection => ({
    ...settings,
    ...Object.fromEntries(open.map((name) => [name, (undecided as JsonRecord)[name]])),
  });
  const here = withOpen(merged, own);
  const there = withOpen(merged, theirs);
  const next = isReset ? document : remoteState(document, there, mailboxes);
  const deleted = isReset ? [] : copied.deleted();
  if (deleted.length > 0) next.deletedInCopy = deleted;
  // What can't be stored here must not reach the others either.
  const after = { ...profile };
  applyNative(after, here, participants);

  // A mailbox that is connected no more may be back some day.
  const applied = isReset
    ? merged
    : (remoteState(record?.applied ?? {}, withOpen(merged, base), mailboxes) as WorkspaceProjection);
  const changesProfile = !sameJson(here, native);
  const changesDocument = !sameJson(next, document);
  // Other programs keep what they don't know, so the mark of each write outlasts theirs.
  const mark = hash('sha256', stableJson([revision, next])).slice(0, 16);
  if (changesDocument) next.lineage = withNext(lineage, mark);
  // Those that the others deleted stay for the mailboxes that only this computer has.
  const decided = new Set(here.accountGroups?.map(idOf));
  const localGroupIds = publicAccountGroups(after)
    .map(idOf)
    .filter((id) => participants.localGroupIds.has(id) || !decided.has(id));
  const { userId = '', dataGeneration } = profile.sync ?? {};
  const agreed: SharedSettingsRecord = {
    ownerId: userId,
    applied,
    accounts: {
      ...(!isReset && record?.accounts),
      ...Object.fromEntries([...refs].map(([accountId, id]) => [id, accountId])),
    },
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
    isSettled: !changesDocument && sameJson(record, agreed) && isSharedAlike(profile, after),
    write: { mark, own: withOpen(own, base) },
  };
}

/** What this computer and the service last agreed on for the mailboxes that are connected now. */
function agreedSettings(
  applied: WorkspaceProjection | undefined,
  accounts: Record<string, string> | undefined,
  refs: MailboxRefs,
): WorkspaceProjection {
  const same = [...refs].filter(([accountId, id]) => !accounts || accounts[id] === accountId);
  return {
    ...projectRemote({}, new Set(refs.values())),
    ...projectRemote(applied ?? {}, new Set(same.map(([, id]) => id))),
  };
}

/** Makes a choice when it is for this very conflict, and tells only of one that can succeed. */
function settleConflict(
  merge: (preferred?: Side) => Merged,
  { base, own, theirs }: Versions<WorkspaceProjection>,
  resolution: Resolution | undefined,
): Merged & { conflict: SharedSettingsConflict | undefined } {
  const found = merge();
  if (found.open.length === 0) return { ...found, conflict: undefined };
  const asked = [base, own, theirs].map((settings) =>
    found.open.map((name) => (settings as JsonRecord)[name]),
  );
  const fingerprint = hash('sha256', stableJson([found.open, asked]));
  const settled = resolution?.fingerprint === fingerprint ? merge(resolution.side) : found;
  if (settled.open.length === 0) return { ...settled, conflict: undefined };
  const canResolve = (['windows', 'browser'] as const).some(
    (side) => merge(side).open.length < settled.open.length,
  );
  const labels = settled.open.map((name) => settingsInDocument[name as keyof WorkspaceProjection].label);
  const conflict = new SharedSettingsConflict(canResolve, canResolve ? fingerprint : undefined, labels);
  return { ...settled, conflict };
}

/** Stores what a plan has brought about. False when it no longer fits the profile: the next one knows our write again. */
export function commitMerge(profile: ProfileDocument, plan: MergePlan, before: ProfileDocument): boolean {
  const { sync } = profile;
  if (!sameJson(before.workspaceSync, profile.workspaceSync) || !isSharedAlike(before, profile)) return false;
  changeUnasked(profile, () => applyNative(profile, plan.merged, plan));
  if (plan.isReset && sync?.auto?.settingsBase) {
    sync.auto.settingsBase = { ...sync.auto.settingsBase, local: hashesOf(captureSyncSettings(profile)) };
  }
  profile.workspaceSync = plan.record;
  delete profile.sharedSettingsUnanswered;
  return true;
}

/** For a later run, which has to tell what we wrote from a change of somebody else. False when it is known already. */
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
  if (record && record.ownerId !== sync?.userId) throw new SharedSettingsConflict(false);
  // A computer that has never shared anything brings what it has.
  const isReset = Boolean(record && hasBegunAnew(record, { dataGeneration: sync?.dataGeneration, revision }));
  const refs = accountRefs(profile, isReset);
  const localGroupIds = isReset ? resetLocalGroupIds(profile, refs) : new Set(record?.localGroupIds);
  return { refs, localGroupIds, isReset };
}
