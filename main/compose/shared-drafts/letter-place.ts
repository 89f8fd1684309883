import type { Departure } from '../../../shared/compose/draft.ts';
import { sameJson } from '../../kit/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import {
  isUntouched,
  type KnownPlace,
  knownPlace,
  type Place,
  type StoredDraft,
} from '../drafts/stored-draft.ts';
import { type DraftSession, isShown } from './draft-session.ts';
import type { SharedDraftManifest, SharedDraftRecord } from './shared-draft.ts';
import { SharedDraftError } from './shared-draft-error.ts';
import { draftsConnection, migratedId } from './shared-mailboxes.ts';

/**
 * Compares the service's record of a letter with what this computer knows of it. 'none': there has never been a
 * record. 'own': nobody has changed it since this computer last read or wrote it. 'same': its text equals the one
 * here. 'other': another device has changed, sent, scheduled or deleted it.
 */
type Standing = 'none' | 'own' | 'same' | 'other';

/** Decides whether this computer may change or remove the record. */
export function standing(
  place: Place,
  record: SharedDraftRecord | undefined,
  text?: SharedDraftManifest,
): Standing {
  const { revision = 0, seen, writings = [] } = knownPlace(place) ?? {};
  if (!record) return revision === 0 ? 'none' : 'other';
  if (record.connectionId !== place.connectionId) return 'other';
  if (text && record.content && sameJson(text, record.content)) return 'same';
  const { writing } = record;
  const isSeen = seen === undefined ? record.revision === revision : writing === seen;
  const isKnown = isSeen || (writing !== undefined && writings.includes(writing));
  return record.state === 'draft' && isKnown ? 'own' : 'other';
}

/** Returns whether the draft is as it came from the service, and that has a newer text now. */
export function isOutdated(draft: StoredDraft, record: SharedDraftRecord | undefined): boolean {
  const { revision = 0 } = knownPlace(draft.there) ?? {};
  if (!record || !isUntouched(draft)) return false;
  // After the service was restored from a backup, its text may also be older.
  return record.revision > revision || (record.revision === revision && record.state !== 'draft');
}

/** Returns whether the record of a letter that was sent or deleted here can be removed without losing a text. */
export function isLeftOver(there: KnownPlace, record: SharedDraftRecord): boolean {
  const isDoubted = record.state === 'uncertain' && record.revision === there.revision;
  return isDoubted || standing(there, record) === 'own';
}

/** Throws `draft_conflict` if the draft here has another text than the composer was opened with. */
export function requireSeen(
  draft: StoredDraft | undefined,
  revision: number | undefined,
  session: DraftSession | undefined,
): void {
  if (!draft?.there || revision === undefined) return;
  const { revision: known = 0, seen: writing } = knownPlace(draft.there) ?? {};
  const isSeen = isShown(session, { id: draft.there.id, revision: known, writing }, revision);
  if (!isSeen) throw new SharedDraftError('draft_conflict');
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
