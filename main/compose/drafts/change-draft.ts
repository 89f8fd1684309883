import { changeIf } from '../../profile/change-if.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import type { StoredDraft } from './stored-draft.ts';

/** Changes a draft of this computer, unless it is gone or, with `updatedAt`, was saved since. Answers whether it was changed. */
export function changeDraft(
  mutate: ProfileStore['mutate'],
  { id, updatedAt }: { id: string; updatedAt?: string },
  change: (own: StoredDraft, profile: ProfileDocument) => void,
): Promise<boolean> {
  return changeIf(mutate, (profile) => {
    const own = profile.drafts?.find((draft) => draft.id === id);
    if (!own || (updatedAt !== undefined && own.updatedAt !== updatedAt)) return false;
    change(own, profile);
    return true;
  });
}
