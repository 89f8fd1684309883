import { isRecord } from '../../../shared/records.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { ProfileFollower } from '../../profile/profile-store.ts';
import type { DraftAttachmentStore } from './draft-attachments.ts';

/** All that has files in the store: drafts, recovery drafts and unfiled copies of this profile and of every parked one. */
export function profileDrafts(profile: ProfileDocument): unknown[] {
  const parked = isRecord(profile.savedSyncProfiles) ? Object.values(profile.savedSyncProfiles) : [];
  const lists: unknown[] = [profile, ...parked].flatMap((owner) => [
    owner?.drafts,
    owner?.draftRecovery,
    owner?.unfiledCopies,
  ]);
  return lists.flatMap((list) => (Array.isArray(list) ? list : []));
}

type AttachmentFiles = Pick<DraftAttachmentStore, 'remove' | 'referencedIds'>;

/** Deletes the files of attachments that the last change took out of every draft. */
export function removeUnusedAttachments(files: AttachmentFiles): ProfileFollower {
  return async (before, after) => {
    const kept = files.referencedIds(profileDrafts(after));
    const unused = [...files.referencedIds(profileDrafts(before))].filter((id) => !kept.has(id));
    if (unused.length > 0) await files.remove(unused);
  };
}
