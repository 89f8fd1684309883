import { hash, randomUUID } from 'node:crypto';
import type { JsonRecord } from '../../../shared/records.ts';
import { sameJson, stableJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { accountRefs } from '../../settings/mailbox-scope.ts';
import { hasBegunAnew, readLineage, setBackTo, withNext, withWrite } from '../lineage.ts';
import { labelOf, mailboxOf, ONLY_COPIED, sectionOf } from '../server-copy/copied-settings.ts';
import { changeUnasked } from '../server-copy/own-changes.ts';
import { alike, type Differences, NOTHING } from '../settings/compare.ts';
import { type Address, isUnder, namesFrom } from '../settings/form.ts';
import { type Meeting, meet } from '../settings/meeting.ts';
import { settingsOf } from '../settings/profile-settings.ts';
import { SharedSettingsConflict, type Side } from '../settings/settings-conflict.ts';
import { namesIn, refFor, valuesOf } from '../settings/stored-settings.ts';
import { lastAgreement, movedFromCopy } from './last-agreement.ts';
import type { SharedDocument } from './sealed-settings.ts';
import type { SharedSettingsRecord, UnansweredWrites } from './shared-settings-record.ts';
import { isSharedAlike, storeShared } from './store-shared.ts';

export type FetchedDocument = { revision: number; document: SharedDocument };
/** The user's choice, and the conflict that it is for. */
export type Resolution = { side: Side; fingerprint: string };

export type MergePlan = {
  meeting: Meeting;
  found: Differences;
  conflict: SharedSettingsConflict | undefined;
  next: SharedDocument;
  /** The agreement after the plan is carried out. */
  record: SharedSettingsRecord;
  changesProfile: boolean;
  changesDocument: boolean;
  isSettled: boolean;
  /** Stored before the document is sent. */
  write: UnansweredWrites['writes'][number];
};

/** The document calls the signatures by another name. */
const fromDocument = ({ signatures, ...others }: JsonRecord): JsonRecord =>
  signatures === undefined ? others : { ...others, mailSignatures: signatures };
function toDocument({ mailSignatures, ...others }: JsonRecord, before: JsonRecord): SharedDocument {
  if (mailSignatures === undefined) return others;
  const isSame = sameJson(mailSignatures, before.mailSignatures);
  return {
    ...others,
    signatures: isSame ? mailSignatures : { ...(mailSignatures as object), revision: randomUUID() },
  };
}

export function planMerge(
  profile: ProfileDocument,
  { revision, document }: FetchedDocument,
  resolution?: Resolution,
): MergePlan {
  const { sync, workspaceSync: record } = profile;
  const { userId = '', dataGeneration } = sync ?? {};
  if (record && record.ownerId !== userId) throw new SharedSettingsConflict();
  // A computer that has never shared settings contributes its own, even after a reset.
  const isReset = Boolean(record && hasBegunAnew(record, { dataGeneration, revision }));
  const refs = accountRefs(profile, isReset);
  const shared = profile.accounts.filter(({ id }) => refs.has(id));
  const names = namesFrom(new Map(shared.map((account) => [refs.get(account.id) ?? '', refFor(account)])));
  const there = { settings: fromDocument(document), names };
  const here = { settings: settingsOf(profile), names: namesIn(profile, ({ id }) => refs.has(id)) };
  const isMet = (address: Address, value?: unknown) => {
    const mailbox = mailboxOf(address, value);
    return !ONLY_COPIED.includes(sectionOf(address)) && (mailbox === undefined || names.stored.has(mailbox));
  };
  const lineage = readLineage(document.lineage);
  const former = lastAgreement(profile, there, lineage, fromDocument(record?.applied ?? {}));
  const meeting = meet(here, there, former, isMet);
  const moved = movedFromCopy(profile, names, document);

  // What differs from the agreement is a change. So the agreement alone decides what a reset or a backup means.
  const setBack = isReset ? undefined : setBackTo(record ?? {}, { revision, lineage });
  const agreed = isReset
    ? alike(meeting.own)
    : setBack === 'known'
      ? alike(meeting.theirs)
      : setBack === 'unknown'
        ? NOTHING
        : moved.agreed(former, meeting);
  const compare = (side?: Side) =>
    meeting.compare(agreed, {
      isFirst: !record,
      keepsUnchanged: true,
      elsewhere: setBack ? {} : moved.copied,
      chosen: side && (side === 'windows' ? 'own' : 'theirs'),
    });
  const { found, conflict, settled } = settleConflict(compare, meeting, resolution);
  // Storing an agreement now would make the rest of the older document look like changes.
  if (conflict && setBack) throw conflict;

  const pushed = meeting.pushed(found);
  const next = toDocument(pushed, there.settings);
  const after = { ...profile };
  storeShared(after, meeting, found);
  const outcome = meeting.outcome(settingsOf(after), pushed);
  const deleted = isReset ? [] : moved.deleted(outcome.theirs, valuesOf(after));
  if (deleted.length > 0 || document.deletedInCopy) next.deletedInCopy = deleted;
  const changesDocument = !sameJson(next, document);
  // Other clients keep unknown members, so the marks survive their writes.
  const mark = hash('sha256', stableJson([revision, next])).slice(0, 16);
  if (changesDocument) next.lineage = withNext(lineage, mark);
  const agreement: SharedSettingsRecord = {
    ownerId: userId,
    agreed: meeting.agreed(agreed, outcome, settled),
    accounts: {
      ...(!isReset && record?.accounts),
      ...Object.fromEntries([...refs].map(([id, there]) => [there, id])),
    },
    revision: changesDocument ? revision + 1 : revision,
    ...(next.lineage !== undefined && { lineage: readLineage(next.lineage) }),
    ...(dataGeneration !== undefined && { dataGeneration }),
  };
  const changesProfile = !isSharedAlike(profile, after);
  return {
    meeting,
    found,
    conflict,
    next,
    record: agreement,
    changesProfile,
    changesDocument,
    isSettled: !changesDocument && !changesProfile && sameJson(record, agreement),
    write: { mark, agreed: meeting.agreed(agreed, meeting.outcome(here.settings, pushed)) },
  };
}

/** Applies the user's choice if it is for this conflict. */
function settleConflict(
  compare: (side?: Side) => Differences,
  { own, theirs }: Meeting,
  resolution: Resolution | undefined,
): { found: Differences; conflict?: SharedSettingsConflict; settled?: Address[] } {
  const found = compare();
  if (found.open.length === 0) return { found };
  const versions = [own, theirs].map((side) =>
    [...side].filter(([address]) => found.open.some((entry) => isUnder(entry, address))),
  );
  const fingerprint = hash('sha256', stableJson([found.open, versions]));
  if (resolution?.fingerprint === fingerprint)
    return { found: compare(resolution.side), settled: found.open };
  return { found, conflict: new SharedSettingsConflict(fingerprint, [...new Set(found.open.map(labelOf))]) };
}

/** Stores the result of a plan. Returns false if the profile has changed; the next plan recognises the write. */
export function commitMerge(profile: ProfileDocument, plan: MergePlan, before: ProfileDocument): boolean {
  if (!sameJson(before.workspaceSync, profile.workspaceSync) || !isSharedAlike(before, profile)) return false;
  changeUnasked(profile, () => storeShared(profile, plan.meeting, plan.found));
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
