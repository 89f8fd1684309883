import { randomUUID } from 'node:crypto';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import { within } from '../../kit/within.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { LetterTurns } from '../drafts/letter-turns.ts';
import type { LettersHere } from '../drafts/local-drafts.ts';
import { draftOf, scheduleOf } from '../drafts/profile-drafts.ts';
import { placeOf, type StoredDraft } from '../drafts/stored-draft.ts';
import { scheduledItem } from '../schedule/scheduled-mail.ts';
import { type DraftSession, type DraftSessions, NOT_LISTED, noteChange } from './draft-session.ts';
import { standing } from './letter-place.ts';
import { type SharedDraftRecord, writtenAt } from './shared-draft.ts';
import { ownedConnection } from './shared-mailboxes.ts';

/** The longest that signing out or disconnecting a mailbox waits for the files of the drafts. */
const FILES_WAIT_MS = 30_000;
const WAIT_MS = 10_000;

type Dependencies = LettersHere & { sessions: DraftSessions };

/**
 * Writes a letter of the service into the drafts of this computer, unless it is among them. What somebody else has made of
 * one that is stands beside it. Answers the id here.
 */
export function takeHome(
  profile: ProfileDocument,
  turns: LetterTurns,
  record: SharedDraftRecord,
): string | undefined {
  const { id, connectionId, content, state } = record;
  // Also of a mailbox that another device has connected anew, and that counts as disconnected here.
  const account = profile.accounts.find(({ cloudConnection }) => cloudConnection?.id === connectionId);
  const known = profile.drafts?.find((draft) => draft.id === id || draft.there?.id === id);
  const isOther = known?.there && standing(known.there, record) === 'other';
  if (!content || !account || (known && !isOther)) return known?.id;
  const { migrationId: _, displayName: __, ...letter } = content;
  const time = writtenAt(record);
  const draft: StoredDraft = {
    ...letter,
    // An open composer may mean what was parted from the letter by its id.
    id: known || turns.whereIs(id).id !== id ? randomUUID() : id,
    accountId: account.id,
    updatedAt: time,
    there: { ...placeOf(record), unchangedSince: time },
    // The service still has to tell how its sending ends.
    ...((state === 'sending' || state === 'uncertain') && {
      sending: { is: 'asked', savedAt: time } as const,
    }),
  };
  profile.drafts = [draft, ...(profile.drafts ?? [])];
  return draft.id;
}

/** Which connections end: all of them when the user signs out, or those of mailboxes. */
type Ending = {
  connectionIds?: readonly string[];
  /** Another device has ended them already. */
  isEndedThere?: boolean;
};
export type KeepLetters = ReturnType<typeof createKeepLetters>;

/** Brings letters here before this computer can no longer list them. */
export function createKeepLetters({ load, mutate, sessions, localDrafts, turns }: Dependencies) {
  async function bringFiles(records: readonly SharedDraftRecord[]): Promise<void> {
    for (const { content } of records) {
      // Without a network their names are kept. The content comes when the same person signs in again.
      if (content?.attachments.length) await localDrafts.bringFiles(content).catch(() => {});
    }
  }

  async function bringHome(session: DraftSession, { connectionIds, isEndedThere }: Ending): Promise<void> {
    // A letter that is being stored there at this moment would be missing in the list.
    await within(WAIT_MS, turns.allEnded());
    const isAnswered = await within(WAIT_MS, sessions.refreshNow(session), false);
    // Only the service knows what the letters are like, and it may never tell again.
    if (connectionIds && !isAnswered) throw new UnreachedServer(NOT_LISTED);
    const open = session.schedules.filter(({ state }) => state !== 'cancelled');
    const jobs = new Map([...session.withdrawn, ...open].map((job) => [job.draftId, job]));
    const records = [...session.drafts, ...session.missing].filter(({ connectionId, state }) =>
      // Signing out here ends no schedule: the service sends those letters all the same.
      connectionIds ? connectionIds.includes(connectionId) && state !== 'sent' : state === 'draft',
    );
    if (!records.some(({ content }) => content)) return;
    await within(FILES_WAIT_MS, bringFiles(records));
    await mutate((profile) => {
      for (const record of records) {
        const job = jobs.get(record.id);
        const isWaiting = job?.state === 'pending' && job.revision === record.revision;
        const isScheduled = record.state === 'scheduled' || isWaiting;
        const draftId = takeHome(profile, turns, record);
        if (draftId && isScheduled) noteUnsent(profile, draftId, job?.sendAt);
      }
    });
    // Told once, it is the user's to decide.
    session.withdrawn = [];
    if (isEndedThere || !connectionIds) return;
    for (const { id, revision, state } of records) {
      const { operationId, scheduleRevision } = jobs.get(id) ?? {};
      if (state !== 'scheduled' || operationId === undefined) continue;
      const change = { baseRevision: revision, operationId, scheduleRevision };
      const cancelling = session.client.cancelSchedule(id, change);
      await cancelling.then(({ draft, schedule }) => noteChange(session, draft, schedule)).catch(() => {});
    }
  }

  /**
   * Ends connections once their letters are here. What is typed meanwhile stays here. A mailbox is not disconnected without
   * an answer of the service; who signs out then keeps the letters of the last list.
   */
  return async <Result>(ending: Ending, end: () => Promise<Result>): Promise<Result> => {
    const profile = await load();
    const session = sessions.select(profile);
    const { dataKeyUnavailable, dataKeyLocked } = profile.sync ?? {};
    // Without the password nothing can be brought home, and the mailbox can be disconnected all the same.
    const isClosed = dataKeyUnavailable || (dataKeyLocked && ending.isEndedThere);
    if (!session && ending.connectionIds && isClosed) {
      throw new UnreachedServer('Ключ общих черновиков временно недоступен.');
    }
    if (!session) return end();
    const all = profile.accounts.flatMap((account) => ownedConnection(account, session.userId) ?? []);
    const ids = ending.connectionIds ?? all;
    for (const id of ids) session.ending.add(id);
    try {
      await bringHome(session, ending).catch((error: unknown) => {
        // A full disk must keep nobody signed in. Of a mailbox that was disconnected nobody would find the letters again.
        if (ending.connectionIds) throw error;
      });
      return await end();
    } finally {
      for (const id of ids) session.ending.delete(id);
    }
  };
}

/** It was to leave at its time, and doesn't. */
function noteUnsent(profile: ProfileDocument, draftId: string, sendAt: string | undefined): void {
  const draft = draftOf(profile, draftId);
  if (!draft || scheduleOf(profile, draftId)) return;
  const item = scheduledItem(draft, sendAt ?? draft.updatedAt);
  const note = 'Письмо не отправлено. Черновик можно отредактировать.';
  profile.scheduledMail = [{ ...item, status: 'attention', note }, ...(profile.scheduledMail ?? [])];
}
