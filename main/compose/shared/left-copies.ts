import { isDeepStrictEqual } from 'node:util';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { type LeftCopy, letterMark, typedRecipients } from '../drafts/stored-draft.ts';
import { type DraftSession, noteChange } from './draft-session.ts';
import type { SharedDraftRecord } from './shared-draft.ts';
import { isMissing, SharedDraftError } from './shared-draft-error.ts';
import { draftsConnection, idOnService } from './shared-mailboxes.ts';

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & { accountsChanged: () => void };

/**
 * A letter that was sent or deleted here may have a copy on the sync service. It would come back as a draft, to be sent
 * again, so it is removed there as soon as the service can be reached.
 */
export function createLeftCopies({ load, mutate, accountsChanged }: Dependencies) {
  let running: Promise<void> | undefined;

  async function removeAll(session: DraftSession): Promise<void> {
    const profile = await load();
    for (const copy of profile.leftCopies ?? []) {
      // The letter may have left from another mailbox than it was begun in.
      const connectionId = copy.connectionId ?? draftsConnection(profile, copy.accountId, session);
      if (!connectionId) continue;
      await remove(session, copy, connectionId);
      await mutate((newest) => {
        newest.leftCopies = newest.leftCopies?.filter((other) => !isDeepStrictEqual(other, copy)) ?? [];
      });
    }
  }

  async function remove(session: DraftSession, copy: LeftCopy, connectionId: string): Promise<void> {
    try {
      const { client, userId } = session;
      const there = await client.get(idOnService(userId, connectionId, copy));
      const stored = await (wouldRepeat(copy, there)
        ? client.withoutSchedule(there)
        : client.withoutUnanswered(there));
      if (!isOwnCopy(copy, stored)) return;
      noteChange(session, await client.remove(stored.id, stored.revision));
      accountsChanged();
    } catch (error) {
      const isSettled = isMissing(error) || (error instanceof SharedDraftError && error.status === 409);
      if (!isSettled) throw error;
    }
  }

  return {
    start(profile: ProfileDocument, session: DraftSession): void {
      if (running || !session.enabled || !profile.leftCopies?.length) return;
      running = removeAll(session)
        // The next look at the drafts tries again.
        .catch(() => {})
        .finally(() => {
          running = undefined;
        });
    },
  };
}

/** Whether everybody to whom the copy would go has got the same letter from here. */
function wouldRepeat(copy: LeftCopy, there: SharedDraftRecord): boolean {
  const { sent } = copy;
  const { content } = there;
  if (!sent || !content || !isOwnCopy(copy, { ...there, state: 'draft' })) return false;
  if (letterMark(content) !== sent.letter) return false;
  const reached = new Set(sent.to.map((address) => address.toLowerCase()));
  return typedRecipients(content).every((address) => reached.has(address.toLowerCase()));
}

/** As this computer has left it there: nobody has written on since. */
export function isOwnCopy(
  { continues, copies = [] }: Pick<LeftCopy, 'continues' | 'copies'>,
  { state, revision, writing }: SharedDraftRecord,
): boolean {
  const isOwn = revision === continues?.revision || (writing !== undefined && copies.includes(writing));
  return state === 'draft' && isOwn;
}
