import { randomUUID } from 'node:crypto';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import { waitAtMost } from '../../kit/waiting/wait-at-most.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { scheduleOf } from '../drafts/profile-drafts.ts';
import { placeOf, type StoredDraft } from '../drafts/stored-draft.ts';
import { scheduledItem } from '../schedule/scheduled-mail.ts';
import { type DraftSession, NOT_LISTED } from './draft-session.ts';
import type { DraftStorage } from './draft-storage.ts';
import { isChangedThere } from './next-step.ts';
import { type SharedDraftRecord, writtenAt } from './shared-draft.ts';
import { ownedConnection } from './shared-mailboxes.ts';

/** The longest wait for the files of the drafts when the user signs out or disconnects a mailbox. */
const FILES_WAIT_MS = 30_000;
/** The same for the list of the drafts. */
const LIST_WAIT_MS = 10_000;

type Ending = {
  /** The connections that end. Without them the user signs out, which ends all. */
  connectionIds?: readonly string[];
  /** True if another device has ended them already. */
  isEndedThere?: boolean;
};
export type KeepLetters = ReturnType<typeof createKeepLetters>;

/** Copies letters to this computer before it can no longer list them. */
export function createKeepLetters({ load, mutate, sessions, attachments, turns }: DraftStorage) {
  /** Copies a letter of the service to this computer. If both have changed, the copy stands beside the draft. */
  function takeHome(profile: ProfileDocument, record: SharedDraftRecord): StoredDraft | undefined {
    const { id, connectionId, content, state } = record;
    // The mailbox may count as disconnected here although another device has connected it anew.
    const account = profile.accounts.find(({ cloudConnection }) => cloudConnection?.id === connectionId);
    const known = profile.drafts?.find((draft) => draft.id === id || draft.there?.id === id);
    const isOther = known?.there && isChangedThere(known.there, record);
    if (!content || !account || (known && !isOther)) return known;
    const { migrationId: _, displayName: __, ...letter } = content;
    const time = writtenAt(record);
    const draft: StoredDraft = {
      ...letter,
      // An open composer may use this id for a text that has become a letter of its own.
      id: known || turns.whereIs(id).id !== id ? randomUUID() : id,
      accountId: account.id,
      updatedAt: time,
      there: { ...placeOf(record), unchangedSince: time },
      // The service can still tell how the sending ends.
      ...((state === 'sending' || state === 'uncertain') && { sending: { is: 'asked' } }),
    };
    profile.drafts = [draft, ...(profile.drafts ?? [])];
    return draft;
  }

  async function bringFiles(records: readonly SharedDraftRecord[]): Promise<void> {
    for (const { content } of records) {
      // Without a network only the names of the files are kept. Their content comes after the next sign-in.
      if (content?.attachments.length) await attachments.bringFiles(content).catch(() => {});
    }
  }

  async function bringHome(session: DraftSession, { connectionIds, isEndedThere }: Ending): Promise<void> {
    // The list would lack a letter that is being stored on the service now.
    await waitAtMost(LIST_WAIT_MS, turns.allEnded());
    const isAnswered = await waitAtMost(LIST_WAIT_MS, sessions.refreshNow(session), false);
    // Without this list the letters of the mailbox would be lost.
    if (connectionIds && !isAnswered) throw new UnreachedServer(NOT_LISTED);
    const open = session.schedules.filter(({ state }) => state !== 'cancelled');
    const jobs = new Map([...session.withdrawn, ...open].map((job) => [job.draftId, job]));
    const known = new Map([...session.former, ...session.drafts]);
    const records = [...known.values()].filter(({ connectionId, state }) =>
      // After a sign-out the service still sends the scheduled letters.
      connectionIds ? connectionIds.includes(connectionId) && state !== 'sent' : state === 'draft',
    );
    if (!records.some(({ content }) => content)) return;
    await waitAtMost(FILES_WAIT_MS, bringFiles(records));
    await mutate((profile) => {
      for (const record of records) {
        const job = jobs.get(record.id);
        const isWaiting = job?.state === 'pending' && job.revision === record.revision;
        const isScheduled = record.state === 'scheduled' || isWaiting;
        const draft = takeHome(profile, record);
        if (draft && isScheduled) noteUnsent(profile, draft, job?.sendAt);
      }
    });
    // The user has been told of these, so the next call must not report them again.
    session.withdrawn = [];
    if (isEndedThere || !connectionIds) return;
    for (const { id, state } of records) {
      const job = state === 'scheduled' && jobs.get(id);
      if (job) await session.client.changeSchedule(job).catch(() => {});
    }
  }

  /**
   * Copies the letters of connections to this computer before `end` ends them. Disconnecting a mailbox fails without
   * an answer of the service; a sign-out then keeps the letters of the last list.
   */
  return async <Result>(ending: Ending, end: () => Promise<Result>): Promise<Result> => {
    const profile = await load();
    const session = sessions.select(profile);
    const { dataKeyUnavailable, dataKeyLocked } = profile.sync ?? {};
    // A user who lacks the password can't open the letters, but may still disconnect the mailbox.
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
        // A full disk must not prevent a sign-out. After a disconnection, however, the letters could never be fetched again.
        if (ending.connectionIds) throw error;
      });
      return await end();
    } finally {
      for (const id of ids) session.ending.delete(id);
    }
  };
}

function noteUnsent(profile: ProfileDocument, draft: StoredDraft, sendAt: string | undefined): void {
  if (scheduleOf(profile, draft.id)) return;
  const item = scheduledItem(draft, sendAt ?? draft.updatedAt);
  const note = 'Письмо не отправлено. Черновик можно отредактировать.';
  profile.scheduledMail = [{ ...item, status: 'attention', note }, ...(profile.scheduledMail ?? [])];
}
