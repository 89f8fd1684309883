import type { DeliveryResult } from '../../../shared/compose/draft.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import type { LettersHere } from '../drafts/local-drafts.ts';
import { changeDraft, draftOf } from '../drafts/profile-drafts.ts';
import { placeOf, type StoredDraft, unconfirmedSending } from '../drafts/stored-draft.ts';
import { requireSendable } from '../schedule/scheduled-mail.ts';
import type { ScheduledSend } from '../sending/leaving.ts';
import { type DraftSession, type DraftSessions, sendNow, tellSent } from './draft-session.ts';
import { connectionFor } from './letter-place.ts';
import type { LetterMoves } from './move-letter.ts';
import type { SharedDraftRecord } from './shared-draft.ts';
import { isOutOfReach, SharedDraftError } from './shared-draft-error.ts';
import type { SharedDraftOperations } from './shared-draft-operations.ts';
import { isScheduledThere } from './shared-mailboxes.ts';

type Dependencies = LettersHere & {
  sessions: DraftSessions;
  letters: LetterMoves;
  withTrueCause: SharedDraftOperations['withTrueCause'];
};

/** Sends or schedules letters of this computer through the service, if that keeps the drafts of their mailbox. */
export function createLeavingThere({ load, mutate, sessions, letters, withTrueCause }: Dependencies) {
  /**
   * Stores the text on the service, where other computers and restored profiles can find out whether it was sent.
   * `isUnattended`: the schedule sends it, and no user can be asked.
   */
  async function storeLetter(
    session: DraftSession,
    draft: StoredDraft,
    connectionId: string,
    isUnattended = false,
  ): Promise<{ draft: StoredDraft; record: SharedDraftRecord }> {
    const found = await letters.storeText(session, draft, connectionId);
    const { record } = found;
    if (record && !found.isOther) return { draft, record };
    const ownId = await letters.separate(draft, found, connectionId);
    // From now on the user sees two drafts and decides which of them to send.
    const isWrittenOn = record?.state === 'draft' && draft.there;
    if (isWrittenOn && !isUnattended) throw new SharedDraftError('draft_conflict');
    const own = ownId && draftOf(await load(), ownId);
    if (isUnattended || !own || own.sending) throw unconfirmedSending();
    return storeLetter(session, own, connectionId);
  }

  /** Removes the letter from the service if it belongs to another mailbox there than the one that it is sent from. */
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
    const { draft, record } = await storeLetter(session, stored, connectionId, scheduled !== undefined);
    if (record.state === 'sent') return tellSent(session, record);
    if (record.state !== 'draft') throw unconfirmedSending();
    await changeDraft(mutate, { id: draft.id }, (own) => {
      own.there = placeOf(record);
      own.sending = { is: 'asked' };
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

  /** Has the service send the letter. Returns undefined if this computer has to, and then withdraws it there. */
  async function send(draft: StoredDraft, scheduled?: ScheduledSend): Promise<DeliveryResult | undefined> {
    const profile = await load();
    const session = sessions.select(profile);
    const status = profile.accounts.find(({ id }) => id === draft.accountId)?.cloudConnection?.status;
    // Sending from a disconnected mailbox fails with a message about its connection. The draft stays as it is.
    if (status === 'disconnected') return undefined;
    if (!session) {
      // Another device may send the letter through the service, and nobody can ask there without signing in.
      if (!draft.there || status !== 'connected') return undefined;
      const signedOut = new SharedDraftError(undefined, 401);
      throw scheduled ? new UnreachedServer(signedOut.message) : signedOut;
    }
    if (!draft.there && !connectionFor(profile, draft, session)) return undefined;
    // A waiting user isn't kept for an outdated list, because the record itself is fetched next.
    if (scheduled || !session.enabled) await sessions.refresh(session);
    // A service without drafts may still send letters. If it has ever had this one, its record is looked for.
    if (session.enabled === false && draft.there?.is !== 'known') return undefined;
    const connectionId = connectionFor(await load(), draft, session);
    try {
      await leaveFormerPlace(session, draft, connectionId);
      if (connectionId === undefined) return undefined;
      return await sendFrom(session, draft, connectionId, scheduled);
    } catch (error) {
      if (errorCode(error) === 'draft_migration_paused' && !scheduled) {
        // The last list didn't tell yet that the service takes no drafts of this computer.
        session.migrationPaused = true;
        return send(draftOf(await load(), draft.id) ?? draft);
      }
      if (!isOutOfReach(error)) throw error;
      if (scheduled) throw new UnreachedServer((error as Error).message, { cause: error });
      const isSignedOut = error instanceof SharedDraftError && error.status === 401;
      throw connectionId === undefined && !isSignedOut ? unconfirmedSending() : error;
    }
  }

  /** Moves a letter to the service for scheduling. Returns undefined if this computer has to schedule it. */
  async function moveForScheduling(draftId: string): Promise<SharedDraftRecord | undefined> {
    const profile = await load();
    const session = sessions.select(profile);
    const draft = draftOf(profile, draftId);
    if (!session || !draft?.there) return undefined;
    const connectionId = connectionFor(profile, draft, session);
    if (!connectionId || !isScheduledThere(profile, connectionId, session)) return undefined;
    requireSendable(draft);
    await leaveFormerPlace(session, draft, connectionId);
    const { draft: own, record } = await storeLetter(session, draft, connectionId);
    await letters.settle(session, own, record);
    return record;
  }

  return { send, moveForScheduling };
}
