/*
 * Turns what a session holds of shared drafts and schedules, set against the profile of this
 * computer, into plain values for the page, and changes neither. The last function is the way in:
 * it leaves out records that this computer lists itself or has let go, maps the remaining ones to
 * page drafts, and adds the schedule rows. Accounts are looked up on each call, so a mailbox that
 * is disconnected takes its drafts off the page at the next one.
 */
import type { PublicDraft } from '../../../shared/compose/draft.ts';
import type { ScheduledMailView } from '../../../shared/compose/scheduled-mail.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { SharedDraftState } from '../../state-snapshot.ts';
import type { DraftSession } from './draft-session.ts';
import { isOwnCopy } from './left-copies.ts';
import { receiptNotes, type SharedDraftRecord, type SharedDraftSchedule } from './shared-draft.ts';
import { accountOfDrafts, draftsConnection, idOnService, ownedConnection } from './shared-mailboxes.ts';

/** A shared draft as the page sees it; nothing when there is none to show. */
export function publicSharedDraft(
  draft: SharedDraftRecord,
  profile: ProfileDocument,
  session: DraftSession,
): PublicDraft | undefined {
  const { id, revision, state, updatedAt, operationId } = draft;
  const account = accountOfDrafts(profile, draft.connectionId, session);
  // The caller turns undefined into no entry, so a record without an account or content simply
  // drops out of the list.
  if (!account || !draft.content || state === 'deleted' || state === 'sent') return undefined;
  // These two are taken out here so that the spread below doesn't hand them to the page.
  const { migrationId, displayName, ...content } = draft.content;
  return {
    ...content,
    id,
    accountId: account.id,
    updatedAt: new Date(updatedAt).toISOString(),
    shared: true,
    revision,
    ...(state === 'scheduled' && { sharedScheduled: true }),
    ...(state === 'sending' && { sharedSending: true }),
    ...(state === 'uncertain' && {
      deliveryUnknown: true,
      ...(operationId !== undefined && { sendOperationId: operationId }),
    }),
  };
}

/**
 * Gives an empty string when neither the state nor the receipt has anything to tell.
 */
function scheduleNote({ state, receipt }: SharedDraftSchedule): string {
  return [
    ...(state === 'uncertain' ? ['Доставка не подтверждена. Проверьте папку «Отправленные».'] : []),
    ...(state === 'rejected' ? ['Письмо не отправлено. Черновик можно отредактировать.'] : []),
    ...receiptNotes(receipt),
  ].join(' ');
}

/** The letters that the service sends. One that is still on its way there is listed by this computer. */
export function sharedSchedules(profile: ProfileDocument, session: DraftSession): ScheduledMailView[] {
  const onTheWay = new Set(profile.scheduledMail?.map(({ cloudTransfer }) => cloudTransfer?.operationId));
  // The latest comes first: for times 100 and 200 the comparison gives 1 - 0 = 1, which puts 100
  // behind 200.
  return session.schedules
    .filter(({ operationId }) => !onTheWay.has(operationId))
    .map((job) => {
      const { draftId, operationId, revision, scheduleRevision, sendAt, connectionId, state } = job;
      // The provider is not asked about here, unlike for drafts. Without a matching account the
      // row stays and carries the connection id instead.
      const account = profile.accounts.find(
        (entry) => ownedConnection(entry, session.userId) === connectionId,
      );
      const draft = session.drafts.find(({ id }) => id === draftId);
      return {
        draftId,
        operationId,
        revision,
        sendAt,
        ...(scheduleRevision !== undefined && { scheduleRevision }),
        accountId: account?.id ?? connectionId,
        subject: draft?.content?.subject ?? 'Общий черновик',
        status: state === 'uncertain' ? ('attention' as const) : state,
        note: scheduleNote(job),
        // What could not be sent at its time may have been sent since.
        hasDraft: draft?.content !== undefined && draft.state !== 'sent',
        shared: true as const,
      };
    })
    .toSorted((one, other) => Number(one.sendAt < other.sendAt) - Number(one.sendAt > other.sendAt));
}

/** What the page is told of the shared drafts. */
export function sharedDraftState(
  profile: ProfileDocument,
  session: DraftSession | undefined,
): SharedDraftState {
  if (!session) {
    const off = { enabled: false, schedulingEnabled: false, managedImapScheduling: false };
    return { ...off, ids: [], drafts: [], schedules: [] };
  }
  const { userId, enabled = false, schedulingEnabled, managedImapScheduling } = session;
  // An error of the session itself hides one left by the move of local drafts.
  const error = session.error ?? session.migrationError;
  // A draft that is still being moved is listed by this computer.
  const moving = new Set(
    profile.drafts?.flatMap((draft) => {
      // The id is the one the draft continues, or else the one derived for its move, so a copy is
      // recognised even before the draft has noted what it continues. A draft marked keepLocal is
      // left out, and a record under its id stays visible.
      const connectionId = draft.connectionId ?? draftsConnection(profile, draft.accountId, session);
      const isThere = connectionId && !draft.keepLocal && (draft.copies || draft.continues);
      return isThere ? [idOnService(userId, connectionId, draft)] : [];
    }),
  );
  /** Sent or deleted here, and not removed there yet. */
  const isLeft = (record: SharedDraftRecord) =>
    profile.leftCopies?.some(
      (copy) => idOnService(userId, record.connectionId, copy) === record.id && isOwnCopy(copy, record),
    );
  // A left copy hides its record only while nobody has written on. If it continues revision 4, a
  // draft at 4 is hidden, but at 5 it shows again, unless its writing is among the copies.
  const shown = session.drafts.filter((record) => !moving.has(record.id) && !isLeft(record));
  return {
    enabled,
    schedulingEnabled,
    managedImapScheduling,
    ids: enabled
      ? profile.accounts.flatMap(({ id }) => (draftsConnection(profile, id, session) ? [id] : []))
      : [],
    drafts: shown.flatMap((draft) => publicSharedDraft(draft, profile, session) ?? []),
    schedules: sharedSchedules(profile, session),
    ...(error !== undefined && { error }),
  };
}
