import { randomUUID } from 'node:crypto';
import type { ScheduledMailItem } from '../../../shared/compose/scheduled-mail.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { serviceNow } from '../../sync/service/service-clock.ts';
import { sameDataKey } from '../../sync/session/session-keeper.ts';
import { rememberRecipients } from '../drafts/compose-preferences.ts';
import type { Whereabouts } from '../drafts/letter-turns.ts';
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
  noteLostFiles,
  placeOf,
  publicDraft,
  type ServicePlace,
  type StoredDraft,
  typedRecipients,
} from '../drafts/stored-draft.ts';
import { stopTransfer } from '../schedule/cloud-transfer.ts';
import { type DraftSession, noteChange } from './draft-session.ts';
import type { DraftStorage } from './draft-storage.ts';
import { isChangedThere, isOutdated, nextStep, refusalOf } from './next-step.ts';
import type { SharedDraftManifest, SharedDraftRecord } from './shared-draft.ts';
import { SharedDraftError } from './shared-draft-error.ts';
import { draftsConnection } from './shared-mailboxes.ts';

/** With these codes the service refuses the letter for good. */
const FINAL_CODES = ['draft_invalid_request', 'draft_conflict', 'draft_quota_exceeded'];

/** `isOther`: another device has changed the letter on the service, so nothing was done there. */
type Found = { isOther: boolean; record?: SharedDraftRecord | undefined };

export type LetterMoves = ReturnType<typeof createLetterMoves>;

/** Moves letters between this computer and the service. Callers hold the turn of the letter. */
export function createLetterMoves({ load, mutate, turns, attachments }: Omit<DraftStorage, 'sessions'>) {
  async function storeText(session: DraftSession, draft: StoredDraft, planned: ServicePlace): Promise<Found> {
    const { id, connectionId } = planned;
    const place = draft.there?.id === id ? draft.there : planned;
    const isMigration = id !== draft.id;
    const record = await session.client.find(id);
    const { revision = 0, content: known } = record ?? {};
    const migrationId = known?.migrationId ?? (isMigration ? id : undefined);
    const { attachments: files, ...letter } = publicDraft(draft, await load());
    const content: SharedDraftManifest = {
      ...draftContent(letter),
      attachments: files,
      ...(migrationId !== undefined && { migrationId }),
    };
    if (record?.connectionId === connectionId && sameJson(content, known)) return { isOther: false, record };
    if (isChangedThere(place, record)) return { isOther: true, record };
    const isThere = (fileId: string) => known?.attachments.some((file) => file.id === fileId);
    const saved = await session.client.save({
      id,
      connectionId,
      baseRevision: revision,
      content,
      files: attachments.ofDraft(draft).filter((file) => !isThere(file.id)),
      isMigration,
      async onSealed(sealed) {
        const writings = [...(place.writings ?? []), sealed];
        const there = { ...place, revision, writings };
        await changeDraft(mutate, { id: draft.id }, (own) => void Object.assign(own, { there }));
      },
    });
    return { isOther: false, record: saved };
  }

  /**
   * Removes the letter from a mailbox there that it no longer belongs to, so that no other device can send it, and
   * stores the text in its `place`. Does neither if another device has changed the letter. The draft stays here.
   */
  async function storeThere(
    session: DraftSession,
    draft: StoredDraft,
    place: ServicePlace | undefined,
    isAgain = false,
  ): Promise<Found> {
    const { there } = draft;
    try {
      if (there && there.connectionId !== place?.connectionId) {
        const record = there.revision !== undefined ? await session.client.find(there.id) : undefined;
        if (isChangedThere(there, record)) return { isOther: true, record };
        await attachments.bringFiles(draft);
        if (record) await session.client.remove(record);
        await changeDraft(mutate, { id: draft.id }, (own, profile) => leavePlace(profile, own));
      }
      return place ? await storeText(session, draft, place) : { isOther: false };
    } catch (error) {
      if (errorCode(error) === 'draft_migration_paused') {
        // The last list didn't tell yet that the service takes no drafts of this computer.
        session.migrationPaused = true;
        return { isOther: false };
      }
      // Another device has saved meanwhile, or an earlier save of this computer has arrived late.
      if (isAgain || !(error instanceof SharedDraftError) || error.status !== 409) throw error;
      return storeThere(session, draftOf(await load(), draft.id) ?? draft, place, true);
    }
  }

  /**
   * Makes a separate letter of the draft here, which will move to `connectionId`. Returns undefined if the draft was
   * changed meanwhile.
   */
  async function separate(
    draft: StoredDraft,
    { record, isOther }: Found = { isOther: false },
    connectionId?: string,
  ): Promise<StoredDraft | undefined> {
    const { id: formerId, there } = draft;
    const lost = await attachments.bringFiles(draft);
    const id = randomUUID();
    await changeDraft(mutate, draft, (own, profile) => {
      // The record there now belongs to another letter, which this one must not remove.
      if (isOther) delete own.there;
      else leavePlace(profile, own);
      own.id = id;
      if (connectionId !== undefined) own.there = { id, connectionId };
      // The other text may have been sent, so the user is asked before this one is sent as well. Two drafts that are listed in
      // the same mailbox need no question. A letter that is gone there does: it may have been sent from another mailbox, which
      // a restored profile doesn't know.
      const isSameMailbox = there?.revision === undefined || there.connectionId === connectionId;
      const isShownBeside = record?.state === 'draft' && isSameMailbox;
      if (isOther && !isShownBeside) own.sending = { is: 'apart' };
      else delete own.sending;
      noteLostFiles(own, lost);
      const item = scheduleOf(profile, formerId);
      if (item) item.draftId = id;
      if (item && isOther) stopTransfer(item);
      turns.moved(formerId, { id });
    });
    return draftOf(await load(), id);
  }

  async function schedule(
    session: DraftSession,
    draft: StoredDraft,
    { sendAt, senderDisplayName, cloudTransfer }: ScheduledMailItem,
    record: SharedDraftRecord,
  ): Promise<void> {
    const { client, sync, userId: ownerId } = session;
    const { operationId } = cloudTransfer ?? { operationId: randomUUID() };
    // From now on only the service may send the letter, and each try has the same operation id.
    const isReserved = await mutate((profile) => {
      const item = sameDataKey(sync, profile.sync) && scheduleOf(profile, draft.id);
      if (item) item.cloudTransfer = { ownerId, connectionId: record.connectionId, operationId };
      return Boolean(item);
    });
    if (!isReserved) return;
    await settle(session, draft, await client.schedule(record, sendAt, operationId, senderDisplayName));
  }

  function handOver(profile: ProfileDocument, own: StoredDraft, { id, revision = 0 }: Whereabouts) {
    takeOut(profile, own);
    // Within this write of the profile, because a save that waits for it then looks where the letter is.
    turns.moved(own.id, { id, revision });
  }

  /** Removes the draft from this computer once the service has all of it, unless it was changed meanwhile. */
  async function settle(session: DraftSession, draft: StoredDraft, record: SharedDraftRecord): Promise<void> {
    const { id, connectionId } = record;
    await changeDraft(mutate, { id: draft.id }, (own, profile) => {
      // After a disconnection or a sign-out the letter could not be listed any more.
      const isListed =
        sameDataKey(session.sync, profile.sync) &&
        draftsConnection(profile, own.accountId, session) === connectionId;
      if (!isListed || own.updatedAt !== draft.updatedAt) {
        own.there = placeOf(record);
        return;
      }
      handOver(profile, own, record);
      if (scheduleOf(profile, draft.id)) rememberRecipients(profile, own.accountId, typedRecipients(own));
      unschedule(profile, draft.id);
      const isMigration = id !== draft.id;
      if (!isMigration) return;
      const others = profile.draftRecovery?.filter((other) => other.id !== draft.id) ?? [];
      const { there: _, ...copy } = own;
      profile.draftRecovery = [...others, copy];
    });
    noteChange(session, record);
  }

  /** Removes a text that has not changed since it came from the service. */
  const forget = (draft: StoredDraft, there: ServicePlace) =>
    changeDraft(mutate, draft, (own, profile) => handOver(profile, own, there));

  /** Ends the move of a schedule that the service refuses. */
  const giveBack = (draftId: string) =>
    mutate((profile) => {
      const item = scheduleOf(profile, draftId);
      // Refused because the time has come: this computer sends it now.
      if (item && Date.parse(item.sendAt) <= serviceNow()) delete item.cloudTransfer;
      else if (item) stopTransfer(item);
    });

  return {
    storeThere,
    separate,
    settle,

    /**
     * Moves a letter to the service, with its schedule if it has one, unless it has to stay on this computer. If another device
     * has changed it, the text here becomes a separate letter; the returned error tells that to a composer that still shows both
     * as one.
     */
    async move(session: DraftSession, draftId: string): Promise<SharedDraftError | undefined> {
      const profile = await load();
      const draft = draftOf(profile, draftId);
      const step = draft && nextStep(profile, draft, session);
      if (!draft || step?.does !== 'move') return undefined;
      const { place, item } = step;
      const { there } = draft;
      try {
        const operationId = item?.cloudTransfer?.operationId;
        const taken = operationId && (await session.client.findSchedule(operationId));
        if (taken) {
          await settle(session, draft, taken);
          return undefined;
        }
        const isElsewhere = there && there.connectionId !== place.connectionId;
        const { isOther, record } = await storeThere(session, draft, isElsewhere ? undefined : place);
        let refusal: SharedDraftError | undefined;
        // If its sending is in doubt, a scheduled letter stays here, too: only the list of scheduled letters tells the user.
        if (isOther || (item && record?.state === 'uncertain')) {
          const isShownAsOne = record && there?.revision !== undefined && !item;
          if (isShownAsOne && isOutdated(draft, record)) await forget(draft, there);
          else await separate(draft, { isOther: true, record }, place.connectionId);
          if (isShownAsOne) refusal = refusalOf(record);
        } else if (item && record?.state === 'draft') await schedule(session, draft, item, record);
        else if (record) await settle(session, draft, record);
        // It has left its former mailbox. As a new letter it moves to the other one next.
        else if (isElsewhere) await separate(draft, undefined, place.connectionId);
        // The service takes no drafts of this computer for now.
        else return undefined;
        // Text typed meanwhile follows at once, otherwise other devices would show an unfinished letter.
        const now = draftOf(await load(), draftId);
        if (now && now.updatedAt !== draft.updatedAt) return await this.move(session, draftId);
        return refusal;
      } catch (error) {
        if (item && FINAL_CODES.includes(errorCode(error) ?? '')) await giveBack(draft.id);
        throw error;
      }
    },
  };
}
