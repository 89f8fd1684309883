import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { sameDataKey } from '../../sync/session/session-keeper.ts';
import type { SyncSession } from '../../sync/session/sync-session.ts';
import type { SharedDraftRecord, SharedDraftSchedule } from './shared-draft.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The subjects of the letters in the schedule of the sync service. */
    scheduledSubjects?: { draftId: string; subject: string }[];
  }
}

/** What the service has told of its drafts and schedule. */
type Told = {
  sync: SyncSession;
  drafts: ReadonlyMap<string, SharedDraftRecord>;
  schedules: readonly SharedDraftSchedule[];
};

/** Returns the last known subject. The service forgets the text of a letter that it has sent, but still lists it. */
export function scheduledSubject(
  { scheduledSubjects }: ProfileDocument,
  { drafts }: Pick<Told, 'drafts'>,
  id: string,
): string | undefined {
  const kept = scheduledSubjects?.find(({ draftId }) => draftId === id);
  return drafts.get(id)?.content?.subject ?? kept?.subject;
}

/** Keeps the subjects in the profile, because this computer may be off when the service sends the letters. */
export async function keepSubjects(
  { load, mutate }: Pick<ProfileStore, 'load' | 'mutate'>,
  session: Told,
): Promise<void> {
  const ids = new Set(session.schedules.map(({ draftId }) => draftId));
  const subjectsOf = (profile: ProfileDocument) =>
    [...ids].sort().flatMap((draftId) => {
      const subject = scheduledSubject(profile, session, draftId);
      return subject === undefined ? [] : { draftId, subject };
    });
  const profile = await load();
  if (sameJson(subjectsOf(profile), profile.scheduledSubjects ?? [])) return;
  await mutate((now) => {
    if (sameDataKey(session.sync, now.sync)) now.scheduledSubjects = subjectsOf(now);
  });
}
