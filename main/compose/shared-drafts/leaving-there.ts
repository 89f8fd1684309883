import type { DeliveryResult } from '../../../shared/compose/draft.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { LettersHere } from '../drafts/local-drafts.ts';
import { changeDraft, draftOf } from '../drafts/profile-drafts.ts';
import { placeOf, type StoredDraft, unconfirmedSending } from '../drafts/stored-draft.ts';
import { requireSendable } from '../schedule/scheduled-mail.ts';
import type { ScheduledSend } from '../sending/leaving.ts';
import { type DraftSession, type DraftSessions, sendNow, tellSent } from './draft-session.ts';
import type { LetterMoves } from './move-letter.ts';
import { isScheduledThere } from './next-step.ts';
import type { SharedDraftRecord } from './shared-draft.ts';
import { isOutOfReach, SharedDraftError } from './shared-draft-error.ts';
import type { SharedDraftOperations } from './shared-draft-operations.ts';
import { accountOfDrafts, draftsConnection } from './shared-mailboxes.ts';

type Dependencies = LettersHere & {
  sessions: DraftSessions;
  letters: LetterMoves;
  withTrueCause: SharedDraftOperations['withTrueCause'];
};

/** The part of the service in a letter of this computer that leaves, now or at its time. */
export function createLeavingThere({ load, mutate, sessions, letters, withTrueCause }: Dependencies) {
  const connectionOf = (profile: ProfileDocument, session: DraftSession, draft: StoredDraft) =>
    draft.keepLocal ? undefined : draftsConnection(profile, draft.accountId, session);

  /**
   * Brings the text there. Its record is what every other computer, and a profile that is restored from a backup, can ask
   * whether the letter has left. `isUnattended`: nobody is there to be asked.
   */
  async function arrive(
    session: DraftSession,
    draft: StoredDraft,
    connectionId: string,
    isUnattended = false,
  ): Promise<{ draft: StoredDraft; record: SharedDraftRecord }> {
    const found = await letters.storeText(session, draft, connectionId);
    const { record } = found;
    if (record && !found.isOther) return { draft, record };
    const ownId = await letters.part(draft, found, connectionId);
    // The user sees both letters from now on, and decides which one leaves.
    const isWrittenOn = record?.state === 'draft' && draft.there;
    if (isWrittenOn && !isUnattended) throw new SharedDraftError('draft_conflict');
    const own = ownId && draftOf(await load(), ownId);
    if (isUnattended || !own || own.sending) throw unconfirmedSending();
    return arrive(session, own, connectionId);
  }

  /** Takes away what the service keeps for another mailbox than the one that the letter leaves from. */
  async function leaveFormerPlace(session: DraftSession, draft: StoredDraft, connectionId?: string) {
    if (!draft.there || draft.there.connectionId === connectionId) return;
    const { isOther } = await letters.withdraw(session, draft);
    if (isOther) throw unconfirmedSending();
  }

  async function sendFrom(
    session: DraftSession,
    stored: StoredDraft,
    connectionId: string,
    scheduled: ScheduledSend | undefined,
  ): Promise<DeliveryResult> {
    const { draft, record } = await arrive(session, stored, connectionId, scheduled !== undefined);
    if (record.state === 'sent') return tellSent(session, record);
    if (record.state !== 'draft') throw unconfirmedSending();
    await changeDraft(mutate, { id: draft.id }, (own) => {
      own.there = placeOf(record);
      own.sending = { is: 'asked', savedAt: own.updatedAt };
    });
    const displayName = scheduled?.senderDisplayName;
    const sending = sendNow(session, record, displayName === undefined ? undefined : { displayName });
    try {
      return await withTrueCause(draft.accountId, sending);
    } catch (error) {
      const code = errorCode(error);
      const isOpen = ['draft_delivery_unknown', 'draft_sending', 'draft_conflict'].includes(code ?? '');
      throw isOpen ? unconfirmedSending(error as Error) : error;
    }
  }

  /**
   * Has the service send the letter, when that keeps its draft. Otherwise it takes away there what is left of it, and answers
   * nothing: the letter leaves from this computer.
   */
  async function send(draft: StoredDraft, scheduled?: ScheduledSend): Promise<DeliveryResult | undefined> {
    const profile = await load();
    const session = sessions.select(profile);
    const status = profile.accounts.find(({ id }) => id === draft.accountId)?.cloudConnection?.status;
    // The mailbox itself says that it can't send, and the letter stays where it is.
    if (status === 'disconnected') return undefined;
    if (!session) {
      // The service may still send it, but nobody can ask there what has become of it.
      if (!draft.there || status !== 'connected') return undefined;
      const signedOut = new SharedDraftError(undefined, 401);
      throw scheduled ? new UnreachedServer(signedOut.message) : signedOut;
    }
    if (!draft.there && !connectionOf(profile, session, draft)) return undefined;
    // A list that is only due again doesn't hold up a person who waits: the record itself is looked at next.
    if (scheduled || !session.enabled) await sessions.refresh(session);
    // The service may send letters though it keeps no drafts. One that it has kept is looked for all the same.
    if (session.enabled === false && draft.there?.is !== 'known') return undefined;
    const connectionId = connectionOf(await load(), session, draft);
    try {
      await leaveFormerPlace(session, draft, connectionId);
      if (connectionId === undefined) return undefined;
      return await sendFrom(session, draft, connectionId, scheduled);
    } catch (error) {
      const isSignedOut = error instanceof SharedDraftError && error.status === 401;
      if (!isOutOfReach(error) || isSignedOut) throw error;
      if (scheduled) throw new UnreachedServer((error as Error).message, { cause: error });
      if (connectionId === undefined) throw unconfirmedSending();
      throw error;
    }
  }

  /** Brings a letter there that the service will send at its time. Undefined when it has to wait on this computer. */
  async function bring(draftId: string): Promise<SharedDraftRecord | undefined> {
    const profile = await load();
    const session = sessions.select(profile);
    const draft = draftOf(profile, draftId);
    if (!session || !draft?.there) return undefined;
    const connectionId = draftsConnection(profile, draft.accountId, session);
    const sender = connectionId && accountOfDrafts(profile, connectionId, session);
    if (!connectionId || !sender || !isScheduledThere(sender, session)) return undefined;
    requireSendable(draft);
    await leaveFormerPlace(session, draft, connectionId);
    const { draft: own, record } = await arrive(session, draft, connectionId);
    await letters.settle(session, own, record);
    return record;
  }

  return { send, bring };
}
