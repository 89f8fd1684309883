import { isRecord } from '../../../shared/records.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { ProfileFollower } from '../../profile/profile-store.ts';
import type { DraftAttachmentStore } from './draft-attachments.ts';

/** The drafts and recovery drafts of this profile and of every parked one. */
export function profileDrafts(profile: ProfileDocument): unknown[] {
  const parked = isRecord(profile.savedSyncProfiles) ? Object.values(profile.savedSyncProfiles) : [];
  return [profile, ...parked].flatMap((owner) =>
    [owner?.drafts, owner?.draftRecovery].flatMap((drafts) => (Array.isArray(drafts) ? drafts : [])),
  );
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
