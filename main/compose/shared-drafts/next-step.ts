import type { ScheduledMailItem } from '../../../shared/compose/scheduled-mail.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { serviceNow } from '../../sync/service/service-clock.ts';
import { scheduleOf } from '../drafts/profile-drafts.ts';
import { isUntouched, type ServicePlace, type StoredDraft } from '../drafts/stored-draft.ts';
import { isStranded } from '../schedule/cloud-transfer.ts';
import type { DraftSession } from './draft-session.ts';
import type { SharedDraftRecord } from './shared-draft.ts';
import { SharedDraftError } from './shared-draft-error.ts';
import { draftsConnection, isScheduledThere, migratedId } from './shared-mailboxes.ts';

/** The next step of a letter on this computer, once the service can be reached. */
export type Step =
  /** The service was to send it, and its answer is missing: ask for the result. */
  | { does: 'ask' }
  /** It moves to the service, together with its schedule if it has one. */
  | { does: 'move'; place: ServicePlace; item: ScheduledMailItem | undefined }
  /** It is sent from another mailbox now, and another device has changed the text there: they are two letters. */
  | { does: 'separate'; record: SharedDraftRecord }
  /** Another device has sent it, after its schedule had failed: nothing of it is left to do here. */
  | { does: 'end'; record: SharedDraftRecord }
  /** It stays here, with all its files: another device may delete the letter on the service. */
  | { does: 'stay' };

export function nextStep(
  profile: ProfileDocument,
  draft: StoredDraft,
  session: DraftSession,
): Step | undefined {
  const { there, sending } = draft;
  if (sending?.is === 'asked') return { does: 'ask' };
  const move = moveOf(profile, draft, session);
  if (move || !there) return move;
  const record = session.drafts.get(there.id);
  if (record?.state === 'sent' && !sending && isOutdated(draft, record)) return { does: 'end', record };
  const isOther = record?.state === 'draft' && !sending && isChangedThere(there, record);
  return isOther ? { does: 'separate', record } : { does: 'stay' };
}

/** Undefined when the letter can't move to the service now. */
function moveOf(profile: ProfileDocument, draft: StoredDraft, session: DraftSession): Step | undefined {
  // The user must be asked before a letter that may have been sent is sent again. Only this computer does that.
  if (draft.sending || draft.attachments?.some(({ isLost }) => isLost)) return undefined;
  const place = placeFor(profile, draft, session);
  // Only the first list tells for which mailboxes the service keeps drafts.
  if (!place || session.enabled === undefined) return undefined;
  const item = scheduleOf(profile, draft.id);
  const move: Step = { does: 'move', place, item };
  if (!item) return move;
  // The service can open the letter at its time only if it keeps the data key.
  const isInTime = session.sync.managedDataKey && Date.parse(item.sendAt) > serviceNow();
  const isOpen = item.cloudTransfer ? !isStranded(profile, item) : isInTime;
  const mayMove =
    isOpen && item.status === 'pending' && isScheduledThere(profile, place.connectionId, session);
  return mayMove ? move : undefined;
}

/**
 * Returns whether another device has changed, sent, scheduled or deleted the letter since this computer last read or
 * wrote it. Otherwise this computer may change or remove the record.
 */
export function isChangedThere(place: ServicePlace, record: SharedDraftRecord | undefined): boolean {
  const { revision = 0, writings = [], connectionId } = place;
  if (!record) return revision > 0;
  const { writing = '', state } = record;
  return !writings.includes(writing) || state !== 'draft' || record.connectionId !== connectionId;
}

/** Returns whether the draft is as it came from the service, and that has a newer text now. */
export function isOutdated(draft: StoredDraft, record: SharedDraftRecord): boolean {
  const { revision = 0 } = draft.there ?? {};
  // After the service was restored from a backup, its text may also be older.
  const isNewer = record.revision > revision || (record.revision === revision && record.state !== 'draft');
  return isNewer && isUntouched(draft);
}

/** Returns whether the record of a letter that was sent or deleted here can be removed without losing a text. */
export function isLeftOver(there: ServicePlace, record: SharedDraftRecord): boolean {
  const isDoubted = record.state === 'uncertain' && record.revision === there.revision;
  return isDoubted || !isChangedThere(there, record);
}

/** Throws `draft_conflict` if a window with `shownRevision` shows another text than this place has. */
export function requireShown(
  session: DraftSession | undefined,
  place: ServicePlace | undefined,
  shownRevision: number | undefined,
): void {
  if (!place || shownRevision === undefined) return;
  const { revision = 0, writings = [] } = place;
  const last = session?.shown.get(place.id);
  const isOther = last?.revision === revision && last.writing && !writings.includes(last.writing);
  if (revision !== shownRevision || isOther) throw new SharedDraftError('draft_conflict');
}

/** Returns where the service has the draft, or will have it. Without a place the draft stays on this computer. */
export function placeFor(
  profile: ProfileDocument,
  { id, accountId, keepLocal, there }: StoredDraft,
  session: DraftSession,
): ServicePlace | undefined {
  const connectionId = draftsConnection(profile, accountId, session);
  if (keepLocal || connectionId === undefined) return undefined;
  const place: ServicePlace =
    there?.connectionId === connectionId
      ? there
      : { id: migratedId(session.userId, connectionId, id), connectionId };
  return place.id !== id && session.migrationPaused ? undefined : place;
}

/** The error for saving or sending a letter that is no longer the draft that the user sees. */
export function refusalOf(record: SharedDraftRecord | undefined): SharedDraftError {
  return new SharedDraftError(record?.state === 'uncertain' ? 'draft_delivery_unknown' : 'draft_conflict');
}
