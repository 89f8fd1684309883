import type { Departure } from '../../../shared/compose/draft.ts';
import { sameJson } from '../../kit/json-document.ts';
import { type KnownPlace, knownPlace, type Place, type StoredDraft } from '../drafts/stored-draft.ts';
import type { SharedDraftManifest, SharedDraftRecord } from './shared-draft.ts';
import { SharedDraftError } from './shared-draft-error.ts';
import { migratedId } from './shared-mailboxes.ts';

/**
 * How a letter on the service stands to what this computer knows of it. 'none': it was never there. 'own': this computer
 * has seen or written it last. 'same': it says what the letter says here. 'other': somebody else has written on it, put it
 * on its way or deleted it.
 */
type Standing = 'none' | 'own' | 'same' | 'other';

/** Before anything is done with a letter there, this decides whether it may be. */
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

/** Whether somebody has gone on with the text that is known here. A service that was restored from a backup may lack it. */
export function isAhead({ revision, state }: SharedDraftRecord, known: KnownPlace): boolean {
  return revision > known.revision || (revision === known.revision && state !== 'draft');
}

/** Whether nothing is lost when the service forgets a letter that was sent or deleted here. */
export function isLeftOver(there: KnownPlace, record: SharedDraftRecord): boolean {
  const isDoubted = record.state === 'uncertain' && record.revision === there.revision;
  return isDoubted || standing(there, record) === 'own';
}

/** Another text may have been brought here since the user has opened the letter. */
export function requireSeen(
  draft: StoredDraft | undefined,
  revision: number | undefined,
  writing?: string,
): void {
  if (!draft?.there || revision === undefined) return;
  const known = knownPlace(draft.there);
  const isOther = writing !== undefined && known?.seen !== undefined && known.seen !== writing;
  if (isOther || revision !== (known?.revision ?? 0)) throw new SharedDraftError('draft_conflict');
}

/** Where the service has a draft of this computer, or will have it once it has moved there. */
export function destinationOf({ id, there }: StoredDraft, userId: string, connectionId: string): Place {
  if (there?.connectionId === connectionId) return there;
  return { is: 'planned', id: migratedId(userId, connectionId, id), connectionId };
}

/** What has become of a letter that can no longer be written on. */
export function departureOf(record: SharedDraftRecord | undefined): Departure | undefined {
  const state = record?.state;
  return state === 'scheduled' || state === 'sending' || state === 'sent' ? state : undefined;
}

/** Why nothing can be done with a letter that is no longer the draft that the user sees. */
export function refusalOf(record: SharedDraftRecord | undefined): SharedDraftError {
  if (record?.state === 'uncertain') return new SharedDraftError('draft_delivery_unknown');
  return new SharedDraftError(record?.state === 'sent' ? 'draft_sent' : 'draft_conflict');
}
