import type { DeliveryResult } from '../../../shared/compose/draft.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import type { LettersHere } from '../drafts/local-drafts.ts';
import { changeDraft, draftOf } from '../drafts/profile-drafts.ts';
import { placeOf, type StoredDraft, unconfirmedSending } from '../drafts/stored-draft.ts';
import { requireSendable } from '../schedule/scheduled-mail.ts';
import type { ScheduledSend } from '../sending/leaving.ts';
import { type DraftSession, type DraftSessions, sendNow } from './draft-session.ts';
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
   * Brings the letter to the mailbox that it leaves from. Other computers and restored profiles can find out there
   * whether it was sent. Without a record it is not on the service. `isUnattended`: no user can be asked.
   */
  async function bring(
    session: DraftSession,
    draft: StoredDraft,
    connectionId: string | undefined,
    isUnattended = false,
  ): Promise<{ draft: StoredDraft; record?: SharedDraftRecord | undefined }> {
    const { there } = draft;
    const { isOther, record } = await letters.bring(session, draft, connectionId);
    if (!isOther) return { draft, record };
    if (there && there.connectionId !== connectionId) throw unconfirmedSending();
    const own = await letters.separate(draft, { isOther, record }, connectionId);
    if (!own || own.sending || isUnattended) throw unconfirmedSending();
    // From now on the user sees two drafts and decides which of them to send.
    if (there) throw new SharedDraftError('draft_conflict');
    return bring(session, own, connectionId);
  }

  async function sendRecord(
    session: DraftSession,
    { id, accountId }: StoredDraft,
    record: SharedDraftRecord,
    scheduled: ScheduledSend | undefined,
  ): Promise<DeliveryResult> {
    if (record.state !== 'draft' && record.state !== 'sent') throw unconfirmedSending();
    await changeDraft(mutate, { id }, (own) => {
      own.there = placeOf(record);
      own.sending = { is: 'asked' };
    });
    const displayName = scheduled?.senderDisplayName;
    const sending = sendNow(session, record, displayName === undefined ? undefined : { displayName });
    return withTrueCause(accountId, sending).catch((error: Error) => {
      const code = errorCode(error) ?? '';
      const isOpen = ['draft_delivery_unknown', 'draft_sending', 'draft_conflict'].includes(code);
      throw isOpen ? unconfirmedSending(error) : error;
    });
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
      const { draft: own, record } = await bring(session, draft, connectionId, scheduled !== undefined);
      return record && (await sendRecord(session, own, record, scheduled));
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
    const { draft: own, record } = await bring(session, draft, connectionId);
    if (record) await letters.settle(session, own, record);
    return record;
  }

  return { send, moveForScheduling };
}
