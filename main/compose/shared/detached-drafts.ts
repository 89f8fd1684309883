import { randomUUID } from 'node:crypto';
import { changeIf } from '../../profile/change-if.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { sameDataKey } from '../../sync/session-keeper.ts';
import { storedAttachments } from '../drafts/attachment-rules.ts';
import type { Composer } from '../drafts/composer.ts';
import { noteLeftCopy, type StoredDraft, scheduledDraft } from '../drafts/stored-draft.ts';
import type { DraftSession } from './draft-session.ts';
import type { DraftTurns } from './draft-turns.ts';
import { isOutOfReach } from './shared-draft-error.ts';
import { idOnService } from './shared-mailboxes.ts';

type Dependencies = Pick<ProfileStore, 'mutate'> & { composer: Composer; turns: DraftTurns };

/** Makes letters of their own, with all their files, of drafts that the service knows as well. */
export function createDetachedDrafts({ mutate, composer, turns }: Dependencies) {
  async function detach(
    session: DraftSession,
    { id, updatedAt, continues, attachments }: StoredDraft,
    change: (draft: StoredDraft, profile: ProfileDocument) => void,
  ): Promise<boolean> {
    // The user may write on while the files arrive.
    const lost = await composer.bringFiles({ attachments });
    if (!turns.isFree(id) || composer.isSending(id)) return false;
    return turns.move(id, async () => {
      // The one on the service keeps the other.
      const ownId = continues ? randomUUID() : id;
      const isDone = await changeIf(mutate, (profile) => {
        const draft = profile.drafts?.find((entry) => entry.id === id);
        if (draft?.updatedAt !== updatedAt || !sameDataKey(session.sync, profile.sync)) return false;
        change(draft, profile);
        draft.id = ownId;
        delete draft.continues;
        draft.attachments = storedAttachments(draft).map((file) =>
          lost.includes(file.id) ? { ...file, isLost: true } : file,
        );
        return true;
      });
      if (isDone && ownId !== id) turns.rename(id, ownId);
      return isDone;
    });
  }

  return {
    /** Both this computer and another device have written on: the user sees both letters. */
    keepBeside: (session: DraftSession, draft: StoredDraft, mayLeaveThere: boolean) =>
      detach(session, draft, (kept) => {
        kept.keepLocal = true;
        // Whoever sends this one as well is asked first.
        if (mayLeaveThere) kept.sendingSince = kept.updatedAt;
      }),

    /** What the letter was in its former mailbox goes away there. */
    async leaveMailbox(session: DraftSession, draft: StoredDraft): Promise<boolean> {
      const former = idOnService(session.userId, draft.connectionId ?? '', draft);
      const there = await session.client.get(former).catch((error: unknown) => {
        // Another device may have sent it: that is asked for again, as long as the draft knows where it was.
        if (isOutOfReach(error)) throw error;
        return undefined;
      });
      return detach(session, draft, (left, profile) => {
        if (there && isUnderway(there)) left.sendingSince = left.updatedAt;
        noteLeftCopy(profile, left);
        delete left.connectionId;
        delete left.copies;
        delete left.copiedAt;
      });
    },
  };
}

/** Another device, or a request whose answer was lost, has put the letter on its way. */
export const isUnderway = ({ state }: { state?: unknown }): boolean =>
  state === 'scheduled' || state === 'sending' || state === 'uncertain' || state === 'sent';

/** Whether the writer has chosen another sender since the draft was last on the service, or on its way there. */
export function isLeaving(
  profile: ProfileDocument,
  { id, accountId, connectionId, keepLocal }: StoredDraft,
): boolean {
  if (connectionId === undefined || keepLocal || scheduledDraft(profile, id)) return false;
  const account = profile.accounts.find((entry) => entry.id === accountId);
  return account?.cloudConnection?.id !== connectionId;
}
