import type { DeliveryResult, SendMessageInput } from '../../../shared/compose/draft.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import { noteRecipients } from '../drafts/compose-preferences.ts';
import { changeDraft, draftOf } from '../drafts/profile-drafts.ts';
import {
  placeOf,
  type ServicePlace,
  type StoredDraft,
  typedRecipients,
  unconfirmedSending,
} from '../drafts/stored-draft.ts';
import { requireSendable } from '../schedule/scheduled-mail.ts';
import type { ScheduledSend } from '../sending/leaving.ts';
import type { ScheduleVersion } from './draft-client.ts';
import type { DraftSession } from './draft-session.ts';
import type { DraftStorage } from './draft-storage.ts';
import type { LetterMoves } from './letter-moves.ts';
import { placeFor, refusalOf, requireShown } from './next-step.ts';
import type { SharedDraftRecord } from './shared-draft.ts';
import { isOutOfReach, SharedDraftError } from './shared-draft-error.ts';
import { accountOfDrafts, draftsConnection, isScheduledThere } from './shared-mailboxes.ts';

/** A letter that only the service has, as a window shows it. */
export type SeenLetter = SendMessageInput & { draftId: string; revision: number };

export type LeavingThereDependencies = DraftStorage & {
  moves: LetterMoves;
  /** Called when the page has to load the state again. */
  accountsChanged: () => void;
  /** Returns the problem of a mailbox's connection that keeps the service from sending, if there is one. */
  connectionTrouble: (accountId: string) => Promise<Error | undefined>;
};
export type LeavingThere = ReturnType<typeof createLeavingThere>;

/** Sends and schedules letters through the service, if that keeps the drafts of their mailbox. */
export function createLeavingThere(dependencies: LeavingThereDependencies) {
  const { load, mutate, turns, sessions, moves, accountsChanged, connectionTrouble } = dependencies;

  /** Replaces the refusal for a disconnected mailbox, which blames the recipients or another device. */
  async function withTrueCause<Result>(accountId: string, delivery: Promise<Result>): Promise<Result> {
    return delivery.catch(async (error: unknown) => {
      throw (isUnexplained(error) && (await connectionTrouble(accountId))) || error;
    });
  }

  /**
   * Brings the letter to the mailbox that it leaves from. Other computers and restored profiles can find out there
   * whether it was sent. Without a record it is not on the service. `isUnattended`: no user can be asked.
   */
  async function bring(
    session: DraftSession,
    draft: StoredDraft,
    place: ServicePlace | undefined,
    isUnattended = false,
  ): Promise<SharedDraftRecord | undefined> {
    const { there } = draft;
    const found = await moves.storeThere(session, draft, place);
    if (!found.isOther) return found.record;
    const isElsewhere = there && there.connectionId !== place?.connectionId;
    const own = isElsewhere ? undefined : await moves.separate(draft, found, place?.connectionId);
    if (!own || own.sending || isUnattended) throw unconfirmedSending();
    // From now on the user sees two drafts and decides which of them to send.
    if (there) throw new SharedDraftError('draft_conflict');
    return bring(session, own, own.there);
  }

  async function sendRecord(
    session: DraftSession,
    { id, accountId }: StoredDraft,
    record: SharedDraftRecord,
    scheduled: ScheduledSend | undefined,
  ): Promise<DeliveryResult> {
    if (record.state !== 'draft' && record.state !== 'sent') throw unconfirmedSending();
    await changeDraft(mutate, turns.whereIs(id), (own) => {
      own.there = placeOf(record);
      own.sending = { is: 'asked' };
    });
    const sending = session.client.send(record, scheduled?.senderDisplayName);
    return withTrueCause(accountId, sending).catch((error: Error) => {
      const code = errorCode(error) ?? '';
      const isOpen = ['draft_delivery_unknown', 'draft_sending', 'draft_conflict'].includes(code);
      throw isOpen ? unconfirmedSending(error) : error;
    });
  }

  /** Has the service send a letter of this computer. Returns undefined if this computer has to send it. */
  async function sendDraft(
    draft: StoredDraft,
    scheduled?: ScheduledSend,
  ): Promise<DeliveryResult | undefined> {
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
    if (!draft.there && !placeFor(profile, draft, session)) return undefined;
    // A waiting user isn't kept for an outdated list, because the record itself is fetched next.
    if (scheduled || !session.enabled) await sessions.refresh(session);
    // A service without drafts may still send letters. If it has ever had this one, its record is looked for.
    if (session.enabled === false && draft.there?.revision === undefined) return undefined;
    const place = placeFor(await load(), draft, session);
    try {
      const record = await bring(session, draft, place, scheduled !== undefined).catch(unlessFull);
      if (record) return await sendRecord(session, draft, record, scheduled);
      // The service takes no more drafts. An earlier text that it has could be sent by another device.
      if (place) await bring(session, draft, undefined);
      return undefined;
    } catch (error) {
      if (!isOutOfReach(error)) throw error;
      if (scheduled) throw new UnreachedServer((error as Error).message, { cause: error });
      const isSignedOut = error instanceof SharedDraftError && error.status === 401;
      throw !place && !isSignedOut ? unconfirmedSending() : error;
    }
  }

  async function sendSeen({ draftId, revision, accountId }: SeenLetter): Promise<DeliveryResult> {
    const session = await sessions.require();
    const record = await session.client.get(draftId);
    if (record.state === 'sending') throw new SharedDraftError('draft_sending');
    // Another device has sent exactly this text.
    if (record.state === 'sent' && record.revision === revision) return session.client.send(record);
    const isOfAccount = draftsConnection(await load(), accountId, session) === record.connectionId;
    if (record.state !== 'draft' || !isOfAccount) throw refusalOf(record);
    requireShown(session, placeOf(record), revision);
    return session.client.send(record);
  }

  /** Succeeds only when the service has confirmed the schedule, because all devices may be off at the time. */
  async function scheduleSeen(id: string, revision: number, sendAt: string): Promise<undefined> {
    const session = await sessions.require();
    const record = await session.client.get(id);
    const profile = await load();
    const sender = accountOfDrafts(profile, record.connectionId, session);
    if (record.state === 'sent') throw new SharedDraftError('draft_sent');
    if (record.state !== 'draft' || !sender) throw new SharedDraftError('draft_conflict');
    requireShown(session, placeOf(record), revision);
    if (!isScheduledThere(profile, record.connectionId, session)) {
      throw new SharedDraftError('draft_scheduling_disabled', 503);
    }
    requireSendable(record.content);
    await withTrueCause(sender.id, session.client.schedule(record, sendAt));
    await noteRecipients(mutate, sender.id, typedRecipients(record.content));
    accountsChanged();
  }

  return {
    sendDraft,
    sendSeen: (seen: SeenLetter) => withTrueCause(seen.accountId, sendSeen(seen)),
    scheduleSeen,

    /** Schedules a letter of this computer on the service. Returns false if this computer has to schedule it. */
    async scheduleDraft(draftId: string, sendAt: string): Promise<boolean> {
      const profile = await load();
      const session = sessions.select(profile);
      const draft = draftOf(profile, draftId);
      if (!session || !draft?.there) return false;
      const place = placeFor(profile, draft, session);
      if (!place || !isScheduledThere(profile, place.connectionId, session)) return false;
      requireSendable(draft);
      const record = await bring(session, draft, place);
      if (!record) return false;
      await moves.settle(session, draft, record);
      await scheduleSeen(record.id, record.revision, sendAt);
      return true;
    },

    /** Changes the time of a letter that the service is to send. Without `sendAt` it becomes a draft again. */
    async changeSchedule(known: ScheduleVersion, sendAt?: string): Promise<void> {
      const session = await sessions.require();
      await session.client.changeSchedule(known, sendAt);
      accountsChanged();
    },
  };
}

/** A letter that the service has no room for is sent from this computer. */
function unlessFull(error: unknown): undefined {
  if (errorCode(error) !== 'draft_quota_exceeded') throw error;
}

/** Returns whether the refusal may have another reason than its text says. */
function isUnexplained(error: unknown): boolean {
  if (!(error instanceof SharedDraftError) || error.status === 401) return false;
  return error.code !== 'draft_delivery_unknown' && error.code !== 'draft_sending';
}
