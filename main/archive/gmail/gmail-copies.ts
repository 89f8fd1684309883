import type { MessageSummary } from '../../../shared/mail/message.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import { intactRecord } from '../download/intact-record.ts';
import { withKnownPreview } from '../download/known-preview.ts';
import type { FailedMessage } from '../store/archive-folder-state.ts';
import type { ArchivedRef } from '../store/archive-keys.ts';
import type { RawLetter } from '../store/mail-archive.ts';
import type { GmailMessageInspection } from './archive-source.ts';
import type { GmailArchiveCheckpoint } from './gmail-checkpoint.ts';
import type { GmailStep } from './gmail-step.ts';

/** Errors that may concern a single letter while Gmail works for the others. */
const LETTER_FAILURES = [
  'GMAIL_API_RESPONSE',
  'GMAIL_API_INVALID',
  'GMAIL_API_FORBIDDEN',
  'GMAIL_API_NETWORK',
  'ARCHIVE_INCOMPLETE',
];
/** A short network failure isn't the letter's fault, so it is tried several times. */
const TRIES_OF_A_LETTER = 3;
const RETRY_MS = 3_600_000;

type Change = { isReady?: boolean; failure?: FailedMessage };

/** Writes the letters of one mailbox to the archive, each in every folder that contains it. */
export function createGmailCopies(step: GmailStep, checkpoint: GmailArchiveCheckpoint) {
  const { archive, mail, account, job, signal, myTurn, find } = step;
  const { epoch, mailboxId, labels } = checkpoint;
  const scanId = 'scanId' in checkpoint ? checkpoint.scanId : undefined;

  /** Records whether a letter was stored or failed. Without either, its earlier failures are forgotten. */
  async function updateFolder(path: string, uid: number, { isReady, failure }: Change): Promise<boolean> {
    const state = await folderState(path);
    const others = state.failed.filter((message) => message.uid !== uid);
    const failed = failure ? [...others, failure] : others;
    const ready = state.ready || isReady === true;
    if (ready === state.ready && sameJson(failed, state.failed)) return false;
    await archive.setFolder(account.id, path, { ...state, ready, failed });
    return true;
  }

  async function folderState(path: string) {
    const state = await intactRecord(archive.getFolder(account.id, path));
    if (state?.uidValidity === epoch && state.mailboxId === mailboxId) return state;
    throw new UserError('Копия папки Gmail повреждена.', { code: 'GMAIL_ARCHIVE_LOST' });
  }

  /** Copies a letter stored in another folder: it has several labels, or a label was renamed. */
  async function takeFromOtherFolder(summary: MessageSummary): Promise<boolean> {
    const [copy] = await archive.findCopies(account.id, [summary]);
    return copy ? take(summary, () => archive.openRawWithSize(copy)) : false;
  }

  /** UIDs come from a separate index. If that is older than the copy, a UID may mean another letter. */
  async function hasOtherId(stored: ArchivedRef, { emailId }: MessageSummary): Promise<boolean> {
    return (await intactRecord(archive.get(stored)))?.emailId !== emailId;
  }

  async function takeFromOtherCopy(summary: MessageSummary): Promise<boolean> {
    // If the older copy fails, the letter is downloaded from Gmail.
    return take(summary, async () => (await find?.(summary).catch(() => null)) ?? null);
  }

  /** Returns false if the letter doesn't exist or can't be read. */
  async function take(summary: MessageSummary, open: () => Promise<RawLetter | null>): Promise<boolean> {
    try {
      const copy = await open();
      if (!copy) return false;
      const source = copy.stream;
      await archive
        .put(summary, summary, source, { expectedSize: copy.size, signal })
        .finally(() => source.destroy());
      return true;
    } catch (error) {
      signal.throwIfAborted();
      if (['ARCHIVE_CORRUPT', 'ARCHIVE_INCOMPLETE', 'ENOENT'].includes(errorCode(error) ?? '')) return false;
      throw error;
    }
  }

  async function download(summary: MessageSummary): Promise<'stored' | 'gone' | FailedMessage> {
    await myTurn();
    try {
      const { stream, size } = await mail.archiveRaw(account, summary, signal);
      await archive
        .put(summary, summary, stream, { expectedSize: size, signal })
        .finally(() => stream.destroy());
      return 'stored';
    } catch (error) {
      signal.throwIfAborted();
      const code = errorCode(error) ?? '';
      if (code === 'NOT_FOUND') return 'gone';
      const { uid, emailId = '' } = summary;
      if (code === 'TOO_LARGE') return { uid, retryAt: 0 };
      if (!LETTER_FAILURES.includes(code)) throw error;
      const tries = job.obstacle?.id === emailId ? job.obstacle.tries + 1 : 1;
      job.obstacle = { id: emailId, tries };
      if (code === 'GMAIL_API_NETWORK' && tries < TRIES_OF_A_LETTER) throw error;
      // If this request succeeds, only the letter is at fault: it is recorded as failed, and the others continue.
      await mail.archiveInspect(account, { ids: [emailId], labels }, signal);
      return { uid, emailId, tries, retryAt: Date.now() + RETRY_MS };
    }
  }

  /** Stores a letter in its folder or updates it. Returns true if listings may change. */
  async function writeMessage(summary: MessageSummary): Promise<boolean> {
    const { folder, uid } = summary;
    let [isStored] = await archive.areStored([summary]);
    if (isStored && (await hasOtherId(summary, summary))) isStored = !(await archive.remove(summary));
    let hasChanged = true;
    if (isStored) {
      hasChanged = await archive.patch(summary, withKnownPreview(summary));
    } else if (!((await takeFromOtherFolder(summary)) || (await takeFromOtherCopy(summary)))) {
      const outcome = await download(summary);
      if (outcome === 'gone') return false;
      if (outcome !== 'stored') return updateFolder(folder, uid, { failure: outcome });
    }
    if (scanId !== undefined) await archive.markScanSeen(account.id, folder, epoch, scanId, [{ uid }]);
    return (await updateFolder(folder, uid, { isReady: true })) || hasChanged;
  }

  return {
    folderState,
    writeMessage,

    /** Stores the letter in the folders that contain it now and removes it from all others. */
    async writeEverywhere({ uid, messages }: GmailMessageInspection): Promise<boolean> {
      let hasChanged = false;
      for (const message of messages) hasChanged = (await writeMessage(message)) || hasChanged;
      if (uid === undefined) return hasChanged;
      const places = new Set(messages.map(({ folder }) => folder));
      const others = labels.map(({ path }) => path).filter((path) => !places.has(path));
      const refs = others.map((folder) => ({ accountId: account.id, folder, uid, uidValidity: epoch }));
      hasChanged = (await archive.applyMessageChanges(refs)) || hasChanged;
      for (const path of others) hasChanged = (await updateFolder(path, uid, {})) || hasChanged;
      return hasChanged;
    },
  };
}
