import { hash, randomUUID } from 'node:crypto';
import { type SignatureSettings, withoutMissing } from '../../../shared/compose/signature.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import { sameJson, stableJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { eventSince, readLineage, withNext, withWrite } from '../lineage.ts';
import { changeWithoutPublishing } from '../server-copy/unpublished-changes.ts';
import { type Agreement, agreementAfter, hashesOf } from '../settings/agreement.ts';
import type { Differences, Terms } from '../settings/compare.ts';
import { meet } from '../settings/meeting.ts';
import { type ChosenSide, SharedSettingsConflict } from '../settings/settings-conflict.ts';
import { changeSettings, isSharedAlike, renamed, settingsOf, valuesOf } from '../settings/stored-settings.ts';
import { labelsOf } from '../settings/synced-settings.ts';
import { type Address, isUnder } from '../settings/values.ts';
import { connectionsOf, travelsInDocument } from '../settings/ways.ts';
import { lastAgreement, movedFromCopy } from './last-agreement.ts';
import type { SharedDocument } from './sealed-settings.ts';
import type { SharedSettingsRecord, UnansweredWrites } from './shared-settings-record.ts';

export type FetchedDocument = { revision: number; document: SharedDocument };
/** The user's choice, and the conflict that it is for. */
export type Resolution = { side: ChosenSide; fingerprint: string };

export type MergePlan = {
  conflict: SharedSettingsConflict | undefined;
  /** The document and this computer's record of it, after the plan is carried out. */
  next: SharedDocument;
  record: SharedSettingsRecord;
  changesProfile: boolean;
  changesDocument: boolean;
  isSettled: boolean;
  /** Stored before the document is sent, while the profile still has its former settings. */
  write(): UnansweredWrites['writes'][number];
  store(profile: ProfileDocument): void;
};

/** Compares a profile with the document, and plans what both and the record will have then. */
export function planMerge(
  profile: ProfileDocument,
  { revision, document }: FetchedDocument,
  resolution?: Resolution,
): MergePlan {
  const { sync, workspaceSync: last } = profile;
  const { userId = '', dataGeneration } = sync ?? {};
  if (last && last.ownerId !== userId) throw new SharedSettingsConflict();
  const lineage = readLineage(document.lineage);
  // Undefined after usual writes, and if this computer has never shared settings: it adds its own, even after a reset.
  const event = eventSince(last, { revision, lineage, dataGeneration });
  const isReset = event === 'reset';
  const isRestored = event !== undefined && !isReset;
  // In the document mailboxes have the ids of their connections.
  const connections = connectionsOf(profile, isReset);
  const there = fromDocument(document, connections);
  const former = lastAgreement(profile, there, lineage);
  const moved = movedFromCopy(profile, connections, there);

  const meeting = meet(settingsOf(profile), there, former, travelsInDocument(connections));
  const { stored, ours, theirs } = meeting;
  const agreed = event
    ? agreementAfter(event, hashesOf(ours.travelling), hashesOf(theirs.travelling))
    : moved.addedTo(former, ours.travelling);
  const terms = { isFirst: !last?.agreed, elsewhere: isRestored ? {} : moved.agreedInCopy };
  const { found, conflict, settled } = compareSides(meeting, agreed, terms, resolution);
  // Storing an agreement now would make the rest of the older document look like changes.
  if (conflict && isRestored) throw conflict;

  const store = (target: ProfileDocument) =>
    changeSettings(target, (settings) => meeting.after(settings, found.pull));
  const after = { ...profile };
  store(after);
  const settings = settingsOf(after);
  const pushed = meeting.pushed(found.push, settings);
  const outcome = meeting.outcome(settings, pushed);
  const deletedInCopy = isReset ? [] : moved.deleted(outcome.theirs, () => valuesOf(after));
  const isListed = deletedInCopy.length > 0 || there.deletedInCopy !== undefined;
  const next = toDocument({ ...pushed, ...(isListed && { deletedInCopy }) }, there, connections);
  const changesDocument = !sameJson(next, document);
  // Other clients keep unknown members, so the marks survive their writes.
  const mark = hash('sha256', stableJson([revision, next])).slice(0, 16);
  if (changesDocument) next.lineage = withNext(lineage, mark);

  const record: SharedSettingsRecord = {
    ownerId: userId,
    agreed: meeting.newAgreement(agreed, outcome, settled),
    mailboxes: [...new Set([...((!isReset && last?.mailboxes) || []), ...connections.values()])],
    revision: changesDocument ? revision + 1 : revision,
    ...(next.lineage !== undefined && { lineage: readLineage(next.lineage) }),
    ...(dataGeneration !== undefined && { dataGeneration }),
  };
  const changesProfile = !isSharedAlike(profile, after);
  return {
    conflict,
    next,
    record,
    changesProfile,
    changesDocument,
    isSettled: !changesDocument && !changesProfile && sameJson(last, record),
    write: () => ({ mark, agreed: meeting.newAgreement(agreed, { ...outcome, own: stored.travelling }) }),
    store,
  };
}

/** The document calls the signatures by another name, and has a mark that changes with them. */
function fromDocument(document: SharedDocument, connections: ReadonlyMap<string, string>): JsonRecord {
  const { signatures, ...others } = document;
  const settings = signatures === undefined ? others : { ...others, mailSignatures: signatures };
  return renamed(settings, new Map([...connections].map(([ref, id]) => [id, ref])));
}
function toDocument(
  { mailSignatures: next, ...others }: JsonRecord,
  { mailSignatures: before }: JsonRecord,
  connections: ReadonlyMap<string, string>,
): SharedDocument {
  if (next === undefined) return renamed(others, connections);
  const changed = () => ({ ...withoutMissing(next as SignatureSettings), revision: randomUUID() });
  return renamed({ ...others, signatures: sameJson(next, before) ? next : changed() }, connections);
}

/** Finds the changes of both sides. Applies the user's choice if it is for this conflict. */
function compareSides(
  { compare, ours, theirs }: ReturnType<typeof meet>,
  agreed: Agreement,
  terms: Terms,
  resolution: Resolution | undefined,
): { found: Differences; conflict?: SharedSettingsConflict; settled?: Address[] } {
  const found = compare(agreed, terms);
  if (found.open.length === 0) return { found };
  const versions = [ours.travelling, theirs.travelling].map((side) =>
    [...side].filter(([address]) => found.open.some((place) => isUnder(place, address))),
  );
  const fingerprint = hash('sha256', stableJson([found.open, versions]));
  if (resolution?.fingerprint !== fingerprint)
    return { found, conflict: new SharedSettingsConflict(fingerprint, labelsOf(found.open)) };
  const chosen = resolution.side === 'windows' ? 'own' : 'theirs';
  return { found: compare(agreed, { ...terms, chosen }), settled: found.open };
}

/** Stores the result of a plan. Returns false if the profile has changed; the next plan recognises the write. */
export function commitMerge(profile: ProfileDocument, plan: MergePlan, before: ProfileDocument): boolean {
  if (!sameJson(before.workspaceSync, profile.workspaceSync) || !isSharedAlike(before, profile)) return false;
  changeWithoutPublishing(profile, () => plan.store(profile));
  profile.workspaceSync = plan.record;
  delete profile.sharedSettingsUnanswered;
  return true;
}

/** Records the write, so that a later run can recognise it. Returns false if it is already recorded. */
export function noteWrite(profile: ProfileDocument, plan: MergePlan): boolean {
  const write = plan.write();
  const { writes = [] } = profile.sharedSettingsUnanswered ?? {};
  if (writes.some(({ mark }) => mark === write.mark)) return false;
  profile.sharedSettingsUnanswered = { writes: withWrite(writes, write) };
  return true;
}
