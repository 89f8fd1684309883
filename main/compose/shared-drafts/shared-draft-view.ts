/*
 * Builds what the page lists of shared drafts and their schedules from a draft session and the
 * stored profile. sharedDraftState is the entry: without an enabled session it returns an empty
 * state, otherwise it passes the session's records through publicSharedDraft and its jobs through
 * sharedSchedules. The profile is needed throughout, because a letter can be stored here and on
 * the service at once and is to be listed in one place.
 */
import type { PublicDraft } from '../../../shared/compose/draft.ts';
import type { ScheduledMailView } from '../../../shared/compose/scheduled-mail.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { draftOf } from '../drafts/profile-drafts.ts';
import { type DraftSession, NO_SCHEDULING } from './draft-session.ts';
import { isLeftOver } from './next-step.ts';
import { scheduledSubject } from './scheduled-subjects.ts';
import {
  receiptNotes,
  type SharedDraftManifest,
  type SharedDraftRecord,
  type SharedDraftSchedule,
  writtenAt,
} from './shared-draft.ts';
import { accountOfDrafts, draftsConnection, ownedConnection } from './shared-mailboxes.ts';

export type SharedDraftState = {
  /**
   * False until the session knows that the service keeps drafts: an undefined value counts as off.
   */
  enabled: boolean;
  /** The accounts whose drafts are stored on the sync service. */
  ids: readonly string[];
  schedulingEnabled: boolean;
  managedImapScheduling: boolean;
  drafts: PublicDraft[];
  schedules: ScheduledMailView[];
  error?: string;
};

/** Shown for a draft that can't be opened. It can only be deleted. */
const UNREADABLE: SharedDraftManifest = {
  to: '',
  cc: '',
  bcc: '',
  subject: 'Не удалось расшифровать общий черновик. Проверьте пароль Velmora Sync.',
  text: '',
  attachments: [],
};

/** Returns a shared draft for the page, or undefined if it is not to be shown. */
export function publicSharedDraft(
  draft: SharedDraftRecord,
  profile: ProfileDocument,
  session: DraftSession,
): PublicDraft | undefined {
  const { id, revision, state, operationId } = draft;
  // Finds nothing if the mailbox is disconnected, has another owner, or has a provider that is not
  // in the session's list. The draft is then hidden.
  const account = accountOfDrafts(profile, draft.connectionId, session);
  const written = draft.isUnreadable ? UNREADABLE : draft.content;
  if (!account || !written || state === 'deleted' || state === 'sent') return undefined;
  // Takes these two members out, so that the spread below does not hand them to the page.
  const { migrationId, displayName, ...content } = written;
  return {
    ...content,
    id,
    accountId: account.id,
    updatedAt: writtenAt(draft),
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
 * Joins the sentences that apply. An uncertain job whose receipt has rejectedCount 2 gets the
 * warning about its delivery, then «Отклонено получателей: 2.»; a pending job without a receipt
 * gets an empty string.
 */
function scheduleNote({ state, receipt }: SharedDraftSchedule): string {
  return [
    ...(state === 'uncertain' ? ['Доставка не подтверждена. Проверьте папку «Отправленные».'] : []),
    ...(state === 'rejected' ? ['Письмо не отправлено. Черновик можно отредактировать.'] : []),
    ...receiptNotes(receipt),
  ].join(' ');
}

/** Returns the letters that the service will send, except those that are still moving there. */
export function sharedSchedules(profile: ProfileDocument, session: DraftSession): ScheduledMailView[] {
  const { scheduledMail = [] } = profile;
  // Items without a transfer add undefined, which matches no job, since an operationId is a
  // string.
  const onTheWay = new Set(scheduledMail.map(({ cloudTransfer }) => cloudTransfer?.operationId));
  /** Letters that are back on this computer, which lists them. */
  const here = new Set(scheduledMail.map(({ draftId }) => draftOf(profile, draftId)?.there?.id));
  return session.schedules
    .filter(({ operationId, draftId, state }) => {
      // A job that is over is dropped once this computer lists the letter itself, or the letter
      // would appear twice.
      const isOver = state === 'cancelled' || state === 'rejected';
      const isSentSince = state === 'rejected' && session.drafts.get(draftId)?.state === 'sent';
      return !onTheWay.has(operationId) && !(isOver && here.has(draftId)) && !isSentSince;
    })
    .map((job) => {
      // Keeps the connection and the receipt out of `known`; the state goes on under the name
      // `status`.
      const { connectionId, state, receipt, ...known } = job;
      // A job whose mailbox is not in this profile still gets a row, with the id of the connection
      // in place of the account's.
      const account = profile.accounts.find(
        (entry) => ownedConnection(entry, session.userId) === connectionId,
      );
      const draft = session.drafts.get(job.draftId);
      return {
        ...known,
        accountId: account?.id ?? connectionId,
        subject: scheduledSubject(profile, session, job.draftId) ?? 'Общий черновик',
        status: state === 'uncertain' ? ('attention' as const) : state,
        note: scheduleNote(job),
        ...(receipt?.rejectedCount && { hasRefusedRecipients: true as const }),
        // The letter may have been sent after its schedule had failed.
        hasDraft: draft?.content !== undefined && draft.state !== 'sent',
        shared: true as const,
      };
    })
    .toSorted((one, other) => Number(one.sendAt < other.sendAt) - Number(one.sendAt > other.sendAt));
}

export function sharedDraftState(
  profile: ProfileDocument,
  session: DraftSession | undefined,
): SharedDraftState {
  // An error of the session hides one of the migration.
  const error = session?.error ?? session?.migrationError;
  // Spreading false adds nothing, so without an error the result has no `error` member.
  const failure = error !== undefined && { error };
  if (!session?.enabled) return { enabled: false, ids: [], drafts: [], ...NO_SCHEDULING, ...failure };
  const { drafts = [], leftCopies = [] } = profile;
  /** The letter is listed here, or was sent or deleted here and is still to be removed from the service. */
  const isHere = (record: SharedDraftRecord) =>
    drafts.some(({ there }) => there?.id === record.id && there.revision !== undefined) ||
    leftCopies.some(({ there }) => there.id === record.id && isLeftOver(there, record));
  const shown = [...session.drafts.values()].filter((record) => !isHere(record));
  return {
    enabled: true,
    schedulingEnabled: session.schedulingEnabled,
    managedImapScheduling: session.managedImapScheduling,
    ids: profile.accounts.flatMap(({ id }) => (draftsConnection(profile, id, session) ? [id] : [])),
    drafts: shown.flatMap((draft) => publicSharedDraft(draft, profile, session) ?? []),
    schedules: sharedSchedules(profile, session),
    ...failure,
  };
}
