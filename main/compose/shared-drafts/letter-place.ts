import type { Departure } from '../../../shared/compose/draft.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import {
  isUntouched,
  type KnownPlace,
  knownPlace,
  type Place,
  type StoredDraft,
} from '../drafts/stored-draft.ts';
import type { DraftSession } from './draft-session.ts';
import type { SharedDraftRecord } from './shared-draft.ts';
import { SharedDraftError } from './shared-draft-error.ts';
import { draftsConnection, migratedId } from './shared-mailboxes.ts';

/**
 * Returns whether another device has changed, sent, scheduled or deleted the letter since this computer last read or
 * wrote it. Otherwise this computer may change or remove the record.
 */
export function isChangedThere(place: Place, record: SharedDraftRecord | undefined): boolean {
  const { revision = 0, seen, writings = [] } = knownPlace(place) ?? {};
  if (!record) return revision > 0;
  const { writing } = record;
  const isSeen = seen === undefined ? record.revision === revision : writing === seen;
  const isKnown = isSeen || (writing !== undefined && writings.includes(writing));
  return !isKnown || record.state !== 'draft' || record.connectionId !== place.connectionId;
}

/** Returns whether the draft is as it came from the service, and that has a newer text now. */
export function isOutdated(draft: StoredDraft, record: SharedDraftRecord): boolean {
  const { revision = 0 } = knownPlace(draft.there) ?? {};
  // After the service was restored from a backup, its text may also be older.
  const isNewer = record.revision > revision || (record.revision === revision && record.state !== 'draft');
  return isNewer && isUntouched(draft);
}

/** Returns whether the record of a letter that was sent or deleted here can be removed without losing a text. */
export function isLeftOver(there: KnownPlace, record: SharedDraftRecord): boolean {
  const isDoubted = record.state === 'uncertain' && record.revision === there.revision;
  return isDoubted || !isChangedThere(there, record);
}

/** Returns whether the text of this place is the one that a window shows with `shownRevision`. */
export function isShown(session: DraftSession | undefined, place: Place, shownRevision: number): boolean {
  const { revision = 0, seen } = knownPlace(place) ?? {};
  const last = session?.shown.get(place.id);
  const isOther = last?.revision === revision && last.writing && seen && last.writing !== seen;
  return revision === shownRevision && !isOther;
}

/** Throws `draft_conflict` if the draft here has another text than the composer was opened with. */
export function requireSeen(
  draft: StoredDraft | undefined,
  revision: number | undefined,
  session: DraftSession | undefined,
): void {
  if (!draft?.there || revision === undefined || isShown(session, draft.there, revision)) return;
  throw new SharedDraftError('draft_conflict');
}

/** Returns where the service has the draft, or where it will be stored after moving to this connection. */
export function destinationOf({ id, there }: StoredDraft, userId: string, connectionId: string): Place {
  if (there?.connectionId === connectionId) return there;
  return { is: 'planned', id: migratedId(userId, connectionId, id), connectionId };
}

/** Returns the connection for which the service takes the draft now. Without one the draft stays on this computer. */
export function connectionFor(
  profile: ProfileDocument,
  draft: StoredDraft,
  session: DraftSession,
): string | undefined {
  const connectionId = draftsConnection(profile, draft.accountId, session);
  if (draft.keepLocal || connectionId === undefined) return undefined;
  const isMigration = destinationOf(draft, session.userId, connectionId).id !== draft.id;
  return isMigration && session.migrationPaused ? undefined : connectionId;
}

/** Returns how the letter has left the drafts, if it was sent or scheduled. */
export function departureOf(record: SharedDraftRecord | undefined): Departure | undefined {
  const state = record?.state;
  return state === 'scheduled' || state === 'sending' || state === 'sent' ? state : undefined;
}

/** The error for saving or copying a letter that is no longer the draft that the user sees. */
export function refusalOf(record: SharedDraftRecord | undefined): SharedDraftError {
  return new SharedDraftError(record?.state === 'uncertain' ? 'draft_delivery_unknown' : 'draft_conflict');
}
