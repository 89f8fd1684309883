/*
 * Runs the user's actions on letters that the sync service holds: opening, deleting, sending,
 * scheduling and rescheduling them. Opening notes the record in `session.shown` as the version the
 * user sees. Sending, scheduling and deleting read the record again and compare it with the
 * revision that the caller passes in, so that an action never silently applies to a newer text.
 * Changes to a schedule are passed to `noteChange` first and then announced through
 * `accountsChanged`.
 */
import type { DeliveryResult, PublicDraft, SendMessageInput } from '../../../shared/compose/draft.ts';
import type { ProfileStore } from '../../profile/profile-document.ts';
import { placeOf } from '../drafts/stored-draft.ts';
import { requireSendable } from '../schedule/scheduled-mail.ts';
import { type DraftSessions, noteChange, removeThere, sendNow } from './draft-session.ts';
import { isShown, refusalOf } from './letter-place.ts';
import { SharedDraftError } from './shared-draft-error.ts';
import { publicSharedDraft } from './shared-draft-view.ts';
import { accountOfDrafts, draftsConnection, isScheduledThere } from './shared-mailboxes.ts';

export type SharedDraftDependencies = Pick<ProfileStore, 'load'> & {
  sessions: DraftSessions;
  accountsChanged: () => void;
  /** Returns the problem of a mailbox's connection that keeps the service from sending, if there is one. */
  connectionTrouble: (accountId: string) => Promise<Error | undefined>;
};

export type SeenLetter = SendMessageInput & { draftId: string; revision: number };
export type SharedDraftOperations = ReturnType<typeof createSharedDraftOperations>;

export function createSharedDraftOperations(dependencies: SharedDraftDependencies) {
  const { load, sessions, accountsChanged, connectionTrouble } = dependencies;

  /** Replaces the refusal for a disconnected mailbox, which blames the recipients or another device. */
  async function withTrueCause<Result>(accountId: string, delivery: Promise<Result>): Promise<Result> {
    return delivery.catch(async (error: unknown) => {
      // A false check and a missing trouble both fall through to the original error, so the
      // failure is never swallowed. The connection is looked at only after a failure, so a
      // successful delivery doesn't wait for it.
      throw (isUnexplained(error) && (await connectionTrouble(accountId))) || error;
    });
  }

  async function send(seen: SeenLetter): Promise<DeliveryResult> {
    const { draftId, revision, accountId } = seen;
    const session = await sessions.require();
    const draft = await session.client.get(draftId);
    if (draft.state === 'sending') throw new SharedDraftError('draft_sending');
    // Another device has sent exactly this text.
    if (draft.state === 'sent' && draft.revision === revision) return sendNow(session, draft);
    // An account without a connection for drafts gives undefined here, which matches no record, so
    // the letter is refused.
    const isOfAccount = draftsConnection(await load(), accountId, session) === draft.connectionId;
    // A sent letter gets here if its revision differs: with revision 5 on the service and 4 in the
    // window, the text typed here is not the one that was sent.
    if (draft.state !== 'draft' || !isShown(session, placeOf(draft), revision) || !isOfAccount)
      throw refusalOf(draft);
    return sendNow(session, draft);
  }

  return {
    withTrueCause,

    async getSharedDraft(id: string): Promise<PublicDraft | undefined> {
      const session = await sessions.require();
      const draft = await session.client.find(id);
      if (!draft) return undefined;
      // The revision alone can't tell two texts with the same number apart, so the whole record is
      // kept for later comparisons.
      session.shown.set(id, draft);
      return publicSharedDraft(draft, await load(), session);
    },

    async deleteDraft(seen: { id: string; revision: number; operationId?: string }) {
      const { id, revision } = seen;
      const session = await sessions.require();
      const { client } = session;
      // A draft that can't be opened can still be deleted.
      const record = await client.find(id).catch(() => undefined);
      // If the record is missing or can't be read, both checks are skipped and the deletion goes
      // ahead with the revision that the caller saw.
      if (record && !isShown(session, placeOf(record), revision))
        throw new SharedDraftError('draft_conflict');
      if (record?.state === 'sent') throw new SharedDraftError('draft_sent');
      await removeThere(session, seen);
    },

    // Refusals thrown by `send` itself pass through here too, so a `draft_conflict` may be
    // replaced by the trouble of the connection.
    sendMessage: (seen: SeenLetter) => withTrueCause(seen.accountId, send(seen)),

    /** Succeeds only when the service has confirmed the schedule, because all devices may be off at the time. */
    async scheduleDraft(letter: { id: string; revision: number; sendAt: string }): Promise<undefined> {
      const { id, revision, sendAt } = letter;
      const session = await sessions.require();
      const { client } = session;
      const record = await client.get(id);
      const profile = await load();
      const sender = accountOfDrafts(profile, record.connectionId, session);
      if (record.state !== 'draft' || !isShown(session, placeOf(record), revision) || !sender) {
        // A letter whose connection belongs to no account here is also reported as a conflict.
        throw new SharedDraftError(record.state === 'sent' ? 'draft_sent' : 'draft_conflict');
      }
      if (!isScheduledThere(profile, record.connectionId, session)) {
        // Despite the status 503, `isOutOfReach` exempts this code, so it doesn't count as a
        // reason to try again later.
        throw new SharedDraftError('draft_scheduling_disabled', 503);
      }
      requireSendable(record.content);
      // Only the request is wrapped, so the checks above keep their own errors.
      const { draft, schedule } = await withTrueCause(sender.id, client.schedule(record, sendAt));
      noteChange(session, draft, schedule);
      accountsChanged();
    },

    /** Changes the time of a scheduled letter. Without `sendAt` it becomes a draft again. */
    async changeSchedule(change: {
      draftId: string;
      operationId: string;
      revision: number;
      scheduleRevision?: number | undefined;
      sendAt?: string;
    }): Promise<void> {
      const { draftId, revision: baseRevision, operationId, scheduleRevision, sendAt } = change;
      const session = await sessions.require();
      // No record is read first: the revisions that the user saw go along with the request.
      const version = { baseRevision, operationId, scheduleRevision };
      const { draft, schedule } = await (sendAt === undefined
        ? session.client.cancelSchedule(draftId, version)
        : session.client.reschedule(draftId, { ...version, sendAt }));
      // The session may have changed during the request, and the answer must not be noted in
      // another one.
      await sessions.requireSame(session);
      noteChange(session, draft, schedule);
      accountsChanged();
    },
  };
}

/** Returns whether the refusal may have another reason than its text says. */
function isUnexplained(error: unknown): boolean {
  // Status 401 asks the user to sign in, which the mailbox's connection can't explain.
  if (!(error instanceof SharedDraftError) || error.status === 401) return false;
  // These two codes say that the letter may already be on its way. Another error in their place
  // would hide that and invite a second sending.
  return error.code !== 'draft_delivery_unknown' && error.code !== 'draft_sending';
}
