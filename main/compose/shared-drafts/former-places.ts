import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { LeftCopy } from '../drafts/profile-drafts.ts';
import type { KnownPlace, Place, StoredDraft } from '../drafts/stored-draft.ts';
import { migratedId } from './shared-mailboxes.ts';

/** A letter with the members by which earlier versions noted where the service has it. */
type FormerDraft = Pick<StoredDraft, 'id' | 'accountId' | 'keepLocal' | 'there' | 'sending'> & {
  updatedAt?: string;
  continues?: { id: string; revision: number };
  connectionId?: string;
  copies?: string[];
  copiedAt?: string;
  sent?: unknown;
  /** A time, or the `updatedAt` of the text that the sync service was to send. */
  sendingSince?: string;
};

/** Converts the profile of an earlier version, including the parked profiles in it. Changes the given object. */
export function readFormerPlaces(
  profile: ProfileDocument,
  ownerId: string = profile.sync?.userId ?? profile.syncProfileOwner ?? '',
): ProfileDocument {
  const { drafts = [], draftRecovery = [], savedSyncProfiles = {} } = profile;
  const leftCopies = (profile.leftCopies ?? []) as (LeftCopy & { id: string })[];
  for (const draft of [...drafts, ...draftRecovery, ...leftCopies]) givePlace(profile, ownerId, draft);
  for (const copy of draftRecovery) delete copy.there;
  for (const [key, parked] of Object.entries(savedSyncProfiles)) {
    readFormerPlaces(parked, key.replace(/^user:/, ''));
  }
  return profile;
}

function givePlace({ accounts = [] }: ProfileDocument, ownerId: string, draft: FormerDraft): void {
  const { id, accountId, keepLocal, continues, copies, sendingSince } = draft;
  const connection = accounts.find((account) => account.id === accountId)?.cloudConnection;
  const connectionId = draft.connectionId ?? connection?.id ?? '';
  if (!keepLocal && (continues || copies)) {
    draft.there = {
      is: 'known',
      id: continues?.id ?? migratedId(connection?.ownerId ?? ownerId, connectionId, id),
      connectionId,
      revision: continues?.revision ?? 0,
      writings: copies ?? [],
    };
  }
  if (draft.there && !('is' in draft.there)) draft.there = namedPlace(draft.there);
  if (sendingSince !== undefined) {
    const isAsked = draft.there && sendingSince === draft.updatedAt;
    draft.sending = { is: isAsked ? 'asked' : 'handed over' };
  }
  for (const key of ['continues', 'connectionId', 'copies', 'copiedAt', 'sent', 'sendingSince'] as const)
    delete draft[key];
}

/** Earlier versions stored places without `is`, and planned ones with all members of a known one. */
function namedPlace(place: Omit<KnownPlace, 'is'>): Place {
  const { id, connectionId, revision, writings } = place;
  const isPlanned = revision === 0 && writings.length === 0;
  return isPlanned ? { is: 'planned', id, connectionId } : { ...place, is: 'known' };
}
