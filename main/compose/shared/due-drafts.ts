import { randomUUID } from 'node:crypto';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import type { ProfileStore } from '../../profile/profile-document.ts';
import type { Composer } from '../drafts/composer.ts';
import type { StoredDraft } from '../drafts/stored-draft.ts';
import { type DraftSession, type DraftSessions, noteChange } from './draft-session.ts';
import { isOwnCopy } from './left-copies.ts';
import type { SharedDraftRecord } from './shared-draft.ts';
import { isMissing, isOutOfReach, SharedDraftError } from './shared-draft-error.ts';
import { draftsConnection, idOnService } from './shared-mailboxes.ts';

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & { sessions: DraftSessions; composer: Composer };

/**
 * A letter that was scheduled without a connection may also be a draft on the sync service. Before it leaves here, it is
 * taken away there: another device can then no longer send it, and one that has done so is found out.
 */
export function createDueDrafts({ load, mutate, sessions, composer }: Dependencies) {
  async function withdraw(session: DraftSession, draft: StoredDraft, id: string): Promise<void> {
    const { client } = session;
    const stored = await client
      .get(id)
      .then(client.withoutUnanswered)
      .catch((error: unknown): SharedDraftRecord | undefined => {
        if (isMissing(error)) return undefined;
        throw error;
      });
    // A move that was cut off may not have got there at all.
    if (!stored && !draft.continues?.revision) return;
    if (!stored || !isOwnCopy(draft, stored)) throw new SharedDraftError('draft_conflict', 409, stored);
    await composer.bringFiles(draft);
    noteChange(session, await client.remove(id, stored.revision));
  }

  return {
    /** Fails when the letter may have left from another device, or nobody can tell now. */
    async claim(draftId: string): Promise<void> {
      const profile = await load();
      const session = sessions.select(profile);
      const draft = profile.drafts?.find(({ id }) => id === draftId);
      if (!session || !draft || draft.keepLocal || !(draft.copies || draft.continues?.revision)) return;
      await sessions.refresh(session);
      const connectionId = draft.connectionId ?? draftsConnection(profile, draft.accountId, session);
      if (session.enabled === false || connectionId === undefined) return;
      try {
        await withdraw(session, draft, idOnService(session.userId, connectionId, draft));
      } catch (error) {
        // Nothing can be asked before the user has signed in again.
        if (!isOutOfReach(error) || isSignedOut(error)) throw error;
        throw new UnreachedServer((error as Error).message, { cause: error });
      }
      await mutate((newest) => {
        const claimed = newest.drafts?.find(({ id }) => id === draftId);
        if (!claimed) return;
        // From now on it is a letter that only this computer has.
        claimed.continues = { id: randomUUID(), revision: 0 };
        delete claimed.copies;
        delete claimed.copiedAt;
      });
    },
  };
}

const isSignedOut = (error: unknown) => error instanceof SharedDraftError && error.status === 401;
