import type { ScheduledMailItem } from '../../../shared/compose/scheduled-mail.ts';
import { UserError } from '../../../shared/user-error.ts';
import { changeIf } from '../../profile/change-if.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import type { LetterTurns } from './letter-turns.ts';
import type { ServicePlace, StoredDraft } from './stored-draft.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The last saved draft is the first. */
    drafts?: StoredDraft[];
    /** Recovery copies of drafts that have moved to the sync service. */
    draftRecovery?: StoredDraft[];
    /** Letters that were sent or deleted here and are still to be removed from the sync service. */
    leftCopies?: LeftCopy[];
  }
}

type LeftCopy = { accountId: string; there: ServicePlace };

export const draftOf = ({ drafts }: ProfileDocument, draftId: string): StoredDraft | undefined =>
  drafts?.find(({ id }) => id === draftId);

/** Returns the schedule of a draft. A scheduled draft can't be changed until the user takes it back. */
export const scheduleOf = ({ scheduledMail }: ProfileDocument, id: string): ScheduledMailItem | undefined =>
  scheduledMail?.find(({ draftId }) => draftId === id);

export function takeOut(profile: ProfileDocument, draft: StoredDraft): void {
  profile.drafts = profile.drafts?.filter((other) => other !== draft) ?? [];
}

export function unschedule(profile: ProfileDocument, id: string): void {
  profile.scheduledMail = profile.scheduledMail?.filter(({ draftId }) => draftId !== id) ?? [];
}

export function assertNotScheduled(profile: ProfileDocument, draftId: string): void {
  if (scheduleOf(profile, draftId)) {
    throw new UserError('Сначала верните письмо в черновики из запланированных.');
  }
}

/** Changes a draft of this computer. Does nothing and returns false if it is gone or, with `updatedAt`, was saved since. */
export function changeDraft(
  mutate: ProfileStore['mutate'],
  { id, updatedAt }: { id: string; updatedAt?: string },
  change: (own: StoredDraft, profile: ProfileDocument) => void,
): Promise<boolean> {
  return changeIf(mutate, (profile) => {
    const own = draftOf(profile, id);
    if (!own || (updatedAt !== undefined && own.updatedAt !== updatedAt)) return false;
    change(own, profile);
    return true;
  });
}

export const MOVED = 'Черновик перенесён в Velmora Sync. Откройте его из обновлённого списка.';

/** Returns whether only the sync service has the draft now, although a composer may still be open on it. */
export function hasMoved(profile: ProfileDocument, turns: LetterTurns, draftId: string): boolean {
  if (draftOf(profile, draftId)) return false;
  const isSetAside = profile.draftRecovery?.some(({ id }) => id === draftId) === true;
  return isSetAside || turns.whereIs(draftId).revision !== undefined;
}

/** Removes a draft that was sent or deleted. A schedule of it becomes "sent", because scheduled drafts can't be deleted. */
export function dropDraft(profile: ProfileDocument, draftId: string): void {
  const draft = draftOf(profile, draftId);
  if (draft) {
    leavePlace(profile, draft);
    takeOut(profile, draft);
  }
  const item = scheduleOf(profile, draftId);
  if (item) Object.assign(item, { status: 'sent', note: '' });
}

/** Ends the connection of a draft with its record on the service, which is removed later. */
export function leavePlace(profile: ProfileDocument, draft: StoredDraft): void {
  const { accountId, there } = draft;
  if (there?.revision !== undefined)
    profile.leftCopies = [...(profile.leftCopies ?? []), { accountId, there }];
  delete draft.there;
}
