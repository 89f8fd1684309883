import type { ScheduledMailItem } from '../../../shared/compose/scheduled-mail.ts';
import { UserError } from '../../../shared/user-error.ts';
import { changeIf } from '../../profile/change-if.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import type { LetterTurns } from './letter-turns.ts';
import type { KnownPlace, StoredDraft } from './stored-draft.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The draft saved last stands first. */
    drafts?: StoredDraft[];
    /** Drafts that were set aside instead of being lost. */
    draftRecovery?: StoredDraft[];
    /** Of letters that were sent or deleted here, to be removed from the sync service. */
    leftCopies?: LeftCopy[];
  }
}

/** What is to be removed from the sync service, because the letter was sent or deleted here. */
export type LeftCopy = { accountId: string; there: KnownPlace };

export const draftOf = ({ drafts }: ProfileDocument, draftId: string): StoredDraft | undefined =>
  drafts?.find(({ id }) => id === draftId);

/** A draft that waits for its time belongs to the schedule until the user takes it back. */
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

/** Changes a draft of this computer, unless it is gone or, with `updatedAt`, was saved since. Answers whether it was changed. */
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

/** Whether only the sync service has the draft now. A composer may still be open on it. */
export function hasMoved(profile: ProfileDocument, turns: LetterTurns, draftId: string): boolean {
  if (draftOf(profile, draftId)) return false;
  const isSetAside = profile.draftRecovery?.some(({ id }) => id === draftId) === true;
  return isSetAside || turns.whereIs(draftId).revision !== undefined;
}

/** Takes out a draft that is sent or deleted. One that is scheduled can't be deleted, and so has left. */
export function dropDraft(profile: ProfileDocument, draftId: string): void {
  const draft = draftOf(profile, draftId);
  if (draft) {
    leavePlace(profile, draft);
    takeOut(profile, draft);
  }
  const item = scheduleOf(profile, draftId);
  if (item) Object.assign(item, { status: 'sent', note: '' });
}

/** The letter goes on, or ends, without what the service has of it. */
export function leavePlace(profile: ProfileDocument, draft: StoredDraft): void {
  const { accountId, there } = draft;
  if (there?.is === 'known') profile.leftCopies = [...(profile.leftCopies ?? []), { accountId, there }];
  delete draft.there;
}
