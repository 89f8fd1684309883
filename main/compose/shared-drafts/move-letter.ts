import { randomUUID } from 'node:crypto';
import type { DraftAttachmentRef } from '../../../shared/compose/draft.ts';
import type { ScheduledMailItem } from '../../../shared/compose/scheduled-mail.ts';
import { errorCode } from '../../../shared/user-error.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { serviceNow } from '../../sync/service-clock.ts';
import { sameDataKey } from '../../sync/session-keeper.ts';
import { attachmentReference } from '../drafts/draft-attachments.ts';
import type { Whereabouts } from '../drafts/letter-turns.ts';
import type { LettersHere } from '../drafts/local-drafts.ts';
import {
  changeDraft,
  draftOf,
  leavePlace,
  scheduleOf,
  takeOut,
  unschedule,
} from '../drafts/profile-drafts.ts';
import {
  draftContent,
  isUntouched,
  knownPlace,
  noteLostFiles,
  type Place,
  placeOf,
  publicDraft,
  type StoredDraft,
} from '../drafts/stored-draft.ts';
import { stopTransfer } from '../schedule/cloud-transfer.ts';
import { type DraftSession, noteChange } from './draft-session.ts';
import { departureOf, destinationOf, isAhead, refusalOf, standing } from './letter-place.ts';
import { nextStep } from './next-step.ts';
import type { SharedDraftManifest, SharedDraftRecord, SharedDraftSchedule } from './shared-draft.ts';
import { isOutOfReach, SharedDraftError } from './shared-draft-error.ts';
import { draftsConnection } from './shared-mailboxes.ts';

/** The service will never take this letter as it is. */
const FINAL_CODES = ['draft_invalid_request', 'draft_conflict', 'draft_quota_exceeded'];

/** A save without an answer leaves its mark here until the next look at the service; 20 never gather. */
const MAX_WRITINGS = 20;

/** `isOther`: what the service has isn't the letter of this computer, so nothing was changed there. */
type Found = { isOther: boolean; record: SharedDraftRecord | undefined };
export type LetterMoves = ReturnType<typeof createLetterMoves>;

/** Moves letters of this computer to the service. The caller has the turn of the letter. */
export function createLetterMoves({ load, mutate, localDrafts, turns }: LettersHere) {
  /**
   * Stores the text of a draft there, unless somebody else goes on with the letter. The draft stays here, and knows of it
   * before anything can have arrived.
   */
  async function storeText(
    session: DraftSession,
    draft: StoredDraft,
    connectionId: string,
    isAgain = false,
  ): Promise<Found> {
    const place = destinationOf(draft, session.userId, connectionId);
    const { id } = place;
    const isMigration = id !== draft.id;
    const record = await session.client.find(id);
    const { revision = 0, content: known } = record ?? {};
    const migrationId = known?.migrationId ?? (isMigration ? id : undefined);
    const profile = await load();
    const letter = publicDraft(draft, profile);
    const content: SharedDraftManifest = {
      ...draftContent(letter),
      attachments: letter.attachments.map(attachmentReference),
      ...(migrationId !== undefined && { migrationId }),
    };
    const found = standing(place, record, content);
    if (found === 'same' || found === 'other') return { isOther: found === 'other', record };
    const isThere = ({ id }: DraftAttachmentRef) => known?.attachments.some((file) => file.id === id);
    const added = localDrafts.attachments.ofDraft(draft).filter((file) => !isThere(file));
    const form = { id, connectionId, baseRevision: revision, content, isMigration };
    const onSealed = async (writing: string) => {
      const now = placeOf({ id, connectionId, revision, writing: record?.writing });
      const { writings = [], ...known } = knownPlace(place) ?? {};
      const there = { ...known, ...now, writings: [...writings, writing].slice(-MAX_WRITINGS) };
      await changeDraft(mutate, { id: draft.id }, (own) => void Object.assign(own, { there }));
    };
    try {
      const saved = await session.client.save({ ...form, files: added, onSealed });
      return { isOther: false, record: saved };
    } catch (error) {
      // Another device has saved meanwhile, or an earlier save of this computer has arrived late.
      if (isAgain || errorCode(error) !== 'draft_conflict') throw error;
      return storeText(session, draftOf(await load(), draft.id) ?? draft, connectionId, true);
    }
  }

  /** Answers false when another device has changed the letter first. */
  async function remove(session: DraftSession, record: SharedDraftRecord): Promise<boolean> {
    const { id, revision, state, operationId } = record;
    try {
      const doubted = state === 'uncertain' ? operationId : undefined;
      noteChange(session, await session.client.remove(id, revision, doubted));
      return true;
    } catch (error) {
      if (error instanceof SharedDraftError && error.status === 409) return false;
      throw error;
    }
  }

  /** Takes away what the service has of a letter that goes another way. No other device can send it any more. */
  async function withdraw(session: DraftSession, draft: StoredDraft): Promise<Found> {
    const { there } = draft;
    if (there?.is !== 'known') return { isOther: false, record: undefined };
    const record = await session.client.find(there.id);
    const isOther = standing(there, record) === 'other';
    if (isOther || !record) return { isOther, record };
    await localDrafts.bringFiles(draft);
    if (!(await remove(session, record)))
      return { isOther: true, record: await session.client.find(there.id) };
    await changeDraft(mutate, { id: draft.id }, (own, profile) => leavePlace(profile, own));
    return { isOther: false, record: undefined };
  }

  /**
   * What is here becomes a letter of its own, with all its files that can still be had, beside what the service has. It
   * will move to `connectionId`. Answers its new id, and none when it was changed meanwhile.
   */
  async function part(
    draft: StoredDraft,
    { record, isOther }: Found = { record: undefined, isOther: false },
    connectionId?: string,
  ): Promise<string | undefined> {
    const { id: formerId, there } = draft;
    const lost = await localDrafts.bringFiles(draft);
    const id = randomUUID();
    const isDone = await changeDraft(mutate, draft, (own, profile) => {
      // The record there now belongs to another letter, which this one must not remove.
      if (isOther) delete own.there;
      else leavePlace(profile, own);
      own.id = id;
      if (connectionId !== undefined) own.there = { is: 'planned', id, connectionId };
      // The user is asked before this text leaves, too, unless both stand among the drafts of the same mailbox.
      const isShownBeside = record?.state === 'draft' && there?.connectionId === connectionId;
      // A record that was deleted there may have been sent from another mailbox, which a restored profile doesn't know.
      const isGone = record && record.state !== 'draft';
      const mayLeaveTwice = isGone || (there?.is === 'known' && !isShownBeside);
      const departed = departureOf(record);
      if (isOther && mayLeaveTwice) own.sending = { is: 'apart', ...(departed && { departed }) };
      else delete own.sending;
      noteLostFiles(own, lost);
      const item = scheduleOf(profile, formerId);
      if (item) item.draftId = id;
      if (item && isOther) stopTransfer(item);
      turns.moved(formerId, { id });
    });
    return isDone ? id : undefined;
  }

  /** From now on only the service may send the letter, under this one operation, however often that is tried. */
  async function reserve(
    { userId: ownerId, sync }: DraftSession,
    draftId: string,
    connectionId: string,
  ): Promise<string | undefined> {
    return mutate((profile) => {
      const item = scheduleOf(profile, draftId);
      if (item?.status !== 'pending' || !sameDataKey(sync, profile.sync)) return undefined;
      item.cloudTransfer ??= { ownerId, connectionId, operationId: randomUUID() };
      return item.cloudTransfer.operationId;
    });
  }

  async function schedule(
    session: DraftSession,
    draft: StoredDraft,
    { sendAt, senderDisplayName: displayName }: ScheduledMailItem,
    record: SharedDraftRecord,
  ): Promise<boolean> {
    const operationId = await reserve(session, draft.id, record.connectionId);
    if (operationId === undefined) return false;
    const { client } = session;
    const scheduled = await client.schedule(record, sendAt, operationId, { displayName });
    return settle(session, draft, scheduled.draft, scheduled.schedule);
  }

  /** Only the service has the letter from now on. */
  function handOver(profile: ProfileDocument, own: StoredDraft, { id, revision = 0 }: Whereabouts) {
    takeOut(profile, own);
    // Before the next save, which waits for this write.
    turns.moved(own.id, { id, revision });
  }

  /** The service has all of the letter: it leaves this computer, unless it was written on meanwhile. */
  async function settle(
    session: DraftSession,
    draft: StoredDraft,
    record: SharedDraftRecord,
    job?: SharedDraftSchedule,
  ): Promise<boolean> {
    const { id, connectionId } = record;
    const isDone = await mutate((profile) => {
      const own = draftOf(profile, draft.id);
      if (!own) return false;
      // It stays also when its mailbox was disconnected or the user signed out meanwhile: nobody could list it any more.
      const isListed =
        sameDataKey(session.sync, profile.sync) &&
        draftsConnection(profile, own.accountId, session) === connectionId;
      if (!isListed || own.updatedAt !== draft.updatedAt) {
        own.there = placeOf(record);
        return false;
      }
      handOver(profile, own, record);
      unschedule(profile, draft.id);
      if (id !== draft.id) {
        const others = profile.draftRecovery?.filter((other) => other.id !== draft.id) ?? [];
        const { there: _, ...copy } = own;
        profile.draftRecovery = [...others, copy];
      }
      return true;
    });
    noteChange(session, record, job);
    return isDone;
  }

  /** The text here is not needed: an open composer still has it, or it is as it came from the service. */
  const forget = (draft: StoredDraft, there: Place) =>
    changeDraft(mutate, draft, (own, profile) => handOver(profile, own, there));

  async function giveBack(draftId: string): Promise<void> {
    await mutate((profile) => {
      const item = scheduleOf(profile, draftId);
      if (!item) return;
      // Refused because its time has come meanwhile, it leaves now.
      if (Date.parse(item.sendAt) <= serviceNow()) delete item.cloudTransfer;
      else stopTransfer(item);
    });
  }

  return {
    remove,
    storeText,
    withdraw,
    part,
    settle,

    /** Answers whether the letter's place is settled. It is not when the letter changed meanwhile, or has to stay here. */
    async move(session: DraftSession, draftId: string, isAwaited = () => false): Promise<boolean> {
      const profile = await load();
      const draft = draftOf(profile, draftId);
      const step = draft && nextStep(profile, draft, session);
      if (!draft || step?.does !== 'move') return false;
      const { connectionId, item } = step;
      const { there } = draft;
      // The composer that waits for this save still has the text. Kept here as well, it would be a second letter.
      const known = knownPlace(there);
      try {
        const isElsewhere = there && there.connectionId !== connectionId;
        if (item?.cloudTransfer && !isElsewhere) {
          const found = await session.client.findSchedule(item.cloudTransfer.operationId);
          if (found) return await settle(session, draft, found.draft, found.schedule);
        }
        const found = isElsewhere
          ? await withdraw(session, draft)
          : await storeText(session, draft, connectionId);
        const { record } = found;
        // The list of scheduled letters is the only place that can show a doubtful sending.
        const isOther = found.isOther || (item !== undefined && record?.state === 'uncertain');
        // What was typed on a letter that has left, or that the service has no more, stays as one of its own.
        const isLocked = record !== undefined && !departureOf(record);
        if (isOther && known && isAwaited() && isLocked) throw refusalOf(record);
        // The text here is an older one that nobody has touched, and the newer one is on the service.
        const isOlder = isUntouched(draft) && !item && known && record && isAhead(record, known);
        if (isOther && isOlder) return await forget(draft, known);
        if (isOther || !record) return (await part(draft, { isOther, record }, connectionId)) !== undefined;
        if (!item || record.state !== 'draft') return await settle(session, draft, record);
        return await schedule(session, draft, item, record);
      } catch (error) {
        if (there && isAwaited() && !isOutOfReach(error)) await forget(draft, there);
        else if (item && FINAL_CODES.includes(errorCode(error) ?? '')) await giveBack(draft.id);
        throw error;
      }
    },
  };
}
