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
  knownPlace,
  noteLostFiles,
  type Place,
  placeOf,
  publicDraft,
  type StoredDraft,
} from '../drafts/stored-draft.ts';
import { stopTransfer } from '../schedule/cloud-transfer.ts';
import { type DraftSession, noteChange } from './draft-session.ts';
import { departureOf, destinationOf, isOutdated, refusalOf, standing } from './letter-place.ts';
import { nextStep } from './next-step.ts';
import type { SharedDraftManifest, SharedDraftRecord, SharedDraftSchedule } from './shared-draft.ts';
import { isOutOfReach, SharedDraftError } from './shared-draft-error.ts';
import { draftsConnection } from './shared-mailboxes.ts';

/** With these codes the service refuses the letter for good. */
const FINAL_CODES = ['draft_invalid_request', 'draft_conflict', 'draft_quota_exceeded'];

/** Saves without an answer are noted until the next look at the service. There are never as many as 20. */
const MAX_WRITINGS = 20;

/** `isOther`: another device has changed the letter on the service, so nothing was done there. */
type Found = { isOther: boolean; record?: SharedDraftRecord | undefined };
export type LetterMoves = ReturnType<typeof createLetterMoves>;

/** Moves letters between this computer and the service. Callers hold the turn of the letter. */
export function createLetterMoves({ load, mutate, localDrafts, turns }: LettersHere) {
  /** Stores the text on the service, unless another device has changed the letter. The draft stays here. */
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
      const writings = [...(knownPlace(place)?.writings ?? []), writing].slice(-MAX_WRITINGS);
      const there = { ...place, ...now, writings };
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

  /** Returns false if another device has changed the letter first. */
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

  /** Removes the letter from the service, so that no other device can send it any more. */
  async function withdraw(session: DraftSession, draft: StoredDraft): Promise<Found> {
    const { there } = draft;
    if (there?.is !== 'known') return { isOther: false };
    const record = await session.client.find(there.id);
    const isOther = standing(there, record) === 'other';
    if (isOther || !record) return { isOther, record };
    await localDrafts.bringFiles(draft);
    const isRemoved = await remove(session, record);
    if (!isRemoved) return { isOther: true, record: await session.client.find(there.id) };
    await changeDraft(mutate, { id: draft.id }, (own, profile) => leavePlace(profile, own));
    return { isOther: false };
  }

  /**
   * Makes a separate letter of the draft here, which will move to `connectionId`. Returns its new id, or undefined if
   * it was changed meanwhile.
   */
  async function separate(
    draft: StoredDraft,
    { record, isOther }: Found = { isOther: false },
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
      // The user is asked before this text is sent too, unless both drafts are listed in the same mailbox. A letter that
      // was deleted there may have been sent from another mailbox, which a restored profile doesn't know.
      const isSameMailbox = there?.is !== 'known' || there.connectionId === connectionId;
      const isShownBeside = record?.state === 'draft' && isSameMailbox;
      const departed = departureOf(record);
      if (isOther && !isShownBeside) own.sending = { is: 'apart', ...(departed && { departed }) };
      else delete own.sending;
      noteLostFiles(own, lost);
      const item = scheduleOf(profile, formerId);
      if (item) item.draftId = id;
      if (item && isOther) stopTransfer(item);
      turns.moved(formerId, { id });
    });
    return isDone ? id : undefined;
  }

  async function schedule(
    session: DraftSession,
    draft: StoredDraft,
    { sendAt, senderDisplayName: displayName }: ScheduledMailItem,
    record: SharedDraftRecord,
  ): Promise<boolean> {
    const { client, sync, userId: ownerId } = session;
    const { connectionId } = record;
    // From now on only the service may send the letter, and each try has the same operation id.
    const operationId = await mutate((profile) => {
      const item = scheduleOf(profile, draft.id);
      if (item?.status !== 'pending' || !sameDataKey(sync, profile.sync)) return undefined;
      item.cloudTransfer ??= { ownerId, connectionId, operationId: randomUUID() };
      return item.cloudTransfer.operationId;
    });
    if (operationId === undefined) return false;
    const scheduled = await client.schedule(record, sendAt, operationId, { displayName });
    return settle(session, draft, scheduled.draft, scheduled.schedule);
  }

  function handOver(profile: ProfileDocument, own: StoredDraft, { id, revision = 0 }: Whereabouts) {
    takeOut(profile, own);
    // Noted within this write, because the next save waits for it.
    turns.moved(own.id, { id, revision });
  }

  /** Removes the draft from this computer once the service has all of it, unless it was changed meanwhile. */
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
      // After a disconnection or a sign-out the letter could not be listed any more.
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

  /** Removes a text that an open composer still has, or that has not changed since it came from the service. */
  const forget = (draft: StoredDraft, there: Place) =>
    changeDraft(mutate, draft, (own, profile) => handOver(profile, own, there));

  async function giveBack(draftId: string): Promise<void> {
    await mutate((profile) => {
      const item = scheduleOf(profile, draftId);
      if (!item) return;
      // Refused because the time has come: this computer sends it now.
      if (Date.parse(item.sendAt) <= serviceNow()) delete item.cloudTransfer;
      else stopTransfer(item);
    });
  }

  return {
    remove,
    storeText,
    withdraw,
    separate,
    settle,

    /** Returns false if the letter has changed meanwhile or has to stay on this computer. */
    async move(session: DraftSession, draftId: string, isAwaited = () => false): Promise<boolean> {
      const profile = await load();
      const draft = draftOf(profile, draftId);
      const step = draft && nextStep(profile, draft, session);
      if (!draft || step?.does !== 'move') return false;
      const { connectionId, item } = step;
      const { there } = draft;
      // The composer that waits for this save still has the text. A draft here would be a second letter.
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
        // If the sending is in doubt, the schedule keeps the letter, because only its list can tell the user.
        const isOther = found.isOther || (item !== undefined && record?.state === 'uncertain');
        // A text typed after the letter was sent, scheduled or removed becomes a separate draft.
        const isLocked = record !== undefined && !departureOf(record);
        if (isOther && known && isAwaited() && isLocked) throw refusalOf(record);
        if (isOther && known && !item && isOutdated(draft, record)) return await forget(draft, known);
        if (isOther || !record)
          return (await separate(draft, { isOther, record }, connectionId)) !== undefined;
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
