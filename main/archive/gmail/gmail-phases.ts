/*
 * Carries out single steps of a mailbox's copy, one function for each stage of the checkpoint. A
 * comparison goes from `prepare` through `full`, `catchup` and `prune` to `history`, where the
 * copy then stays and follows changes. All progress lives in the saved checkpoint: letters are
 * written first and the checkpoint moves on afterwards, so an interrupted step is repeated rather
 * than skipped. The boolean result tells the caller whether to continue soon.
 */
import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import { withMethodEpoch } from '../../mail/access/method-reference.ts';
import { intactRecord } from '../download/intact-record.ts';
import type { FailedMessage } from '../store/archive-folder-state.ts';
import type {
  CatchupCheckpoint,
  FullCheckpoint,
  GmailArchiveCheckpoint,
  HistoryCheckpoint,
  PreparingCheckpoint,
  PruningCheckpoint,
} from './gmail-checkpoint.ts';
import { createGmailCopies } from './gmail-copies.ts';
import type { GmailStep } from './gmail-step.ts';

/**
 * Twice `STEP_LIMIT`, so a full page takes at least two steps, and the rest of it waits in the
 * checkpoint.
 */
const PAGE_SIZE = 12;
const STEP_LIMIT = 6;
/**
 * Checked after each letter, so a step handles at least one letter, however slow, and may run past
 * this time.
 */
const BATCH_MS = 5_000;
const LONGEST_PAUSE_MS = 3_600_000;

const save = ({ archive, account }: GmailStep, checkpoint: GmailArchiveCheckpoint) =>
  archive.setSyncCheckpoint(account.id, checkpoint);

/** Stores the folder list. Stored letters of the same mailbox stay readable during the comparison. */
export async function prepareFull(step: GmailStep, checkpoint: PreparingCheckpoint): Promise<boolean> {
  const { archive, account, onChange } = step;
  const { labels, epoch, mailboxId, methodEpoch } = checkpoint;
  const stamp = withMethodEpoch({ mailboxId }, methodEpoch);
  for (const { path } of labels) {
    const before = await intactRecord(archive.getFolder(account.id, path));
    // A folder stays ready only if its record is of the same mailbox and the same UID numbering.
    // Otherwise its old letters don't count as a usable copy.
    const ready = before?.ready === true && before.mailboxId === mailboxId && before.uidValidity === epoch;
    await archive.setFolder(account.id, path, {
      ...stamp,
      uidValidity: epoch,
      backfillTo: 1,
      ready,
      failed: [],
    });
  }
  await archive.replaceFolders(
    account.id,
    labels.map(({ labelId: _, ...folder }) => ({ ...folder, ...stamp })),
  );
  // Saved last. If the step is interrupted earlier, the whole stage runs again and writes the same
  // records.
  await save(step, { ...checkpoint, phase: 'full', page: null });
  onChange();
  return true;
}

export async function fullPage(step: GmailStep, checkpoint: FullCheckpoint): Promise<boolean> {
  const { mail, account, signal } = step;
  const { folderIndex, labels, pageToken } = checkpoint;
  const folder = labels[folderIndex];
  if (!folder) {
    // All folders are done. `pageToken` is null here, as the last page of a folder leaves it so,
    // and the history therefore starts from its first page.
    await save(step, { ...checkpoint, phase: 'catchup', page: null });
    return true;
  }
  let { page } = checkpoint;
  if (!page) {
    page = await mail.archivePage(account, { folder, pageToken, limit: PAGE_SIZE }, signal);
    await save(step, { ...checkpoint, page });
  }
  const { nextPageToken } = page;
  const { writeMessage } = createGmailCopies(step, checkpoint);
  // With 12 letters, the first step writes 6 and saves the other 6 under the same `pageToken`. The
  // second writes those and moves to the next page, or to the next folder if there is none. An
  // empty page moves on at once.
  await processPagePrefix(step, page.messages, writeMessage, (messages) => {
    if (messages.length > 0) return { ...checkpoint, page: { messages, nextPageToken } };
    const next = nextPageToken === null ? folderIndex + 1 : folderIndex;
    return { ...checkpoint, page: null, pageToken: nextPageToken, folderIndex: next };
  });
  return true;
}

/** Applies some of the changes since the last update. */
export async function followHistory(
  step: GmailStep,
  checkpoint: CatchupCheckpoint | HistoryCheckpoint,
): Promise<boolean> {
  const { mail, account, signal } = step;
  const { startHistoryId, pageToken, labels } = checkpoint;
  let { page } = checkpoint;
  if (!page) {
    const isFirst = pageToken === null;
    page = await mail.archiveChanges(account, { startHistoryId, pageToken }, signal);
    const again = isFirst ? await dueLetters(step, checkpoint) : [];
    // If the first page reports 100 and the second 120, the next update still starts at 100.
    // `isFirst` is needed because an id from an earlier pass may remain in the checkpoint.
    const reachedId = (!isFirst && checkpoint.firstPageHistoryId) || page.historyId;
    // The set removes repeats: a letter may have failed in several folders and also be among the
    // changes.
    page = { ...page, historyId: reachedId, ids: [...new Set([...page.ids, ...again])] };
    await save(step, { ...checkpoint, page });
  }
  const { ids, nextPageToken, historyId } = page;
  const current = ids.slice(0, STEP_LIMIT);
  const found =
    current.length > 0 ? await mail.archiveInspect(account, { ids: current, labels }, signal) : [];
  // During `catchup` the checkpoint has a `scanId`, so letters written here are also marked as
  // seen and survive the pruning.
  const { writeEverywhere } = createGmailCopies(step, checkpoint);
  let hasMore = true;
  await processPagePrefix(step, found, writeEverywhere, (_, taken) => {
    // `taken` counts entries of `found` but cuts `ids`, so this relies on one inspection per id,
    // in the same order.
    const left = ids.slice(taken);
    if (left.length > 0) return { ...checkpoint, page: { ids: left, nextPageToken, historyId } };
    if (nextPageToken !== null) {
      return { ...checkpoint, page: null, pageToken: nextPageToken, firstPageHistoryId: historyId };
    }
    const reached = { ...checkpoint, page: null, pageToken: null, startHistoryId: historyId };
    if (reached.phase === 'catchup') return { ...reached, phase: 'prune', folderIndex: 0 };
    hasMore = false;
    return reached;
  });
  return hasMore;
}

/** Returns the letters that failed earlier and may be tried again now. */
async function dueLetters({ archive, account }: GmailStep, { labels }: GmailArchiveCheckpoint) {
  const states = await Promise.all(
    labels.map(({ path }) => intactRecord(archive.getFolder(account.id, path))),
  );
  const isDue = ({ retryAt }: FailedMessage) => isPauseOver(retryAt, LONGEST_PAUSE_MS);
  // Letters without `emailId`, recorded as too large, are dropped here and so aren't retried with
  // the history.
  return states.flatMap((state) =>
    (state?.failed ?? []).filter(isDue).flatMap(({ emailId }) => emailId ?? []),
  );
}

/** Deletes the letters of one folder that the comparison has not seen. After the last folder, deletes removed folders. */
export async function finishFull(step: GmailStep, checkpoint: PruningCheckpoint): Promise<boolean> {
  const { archive, account, onChange } = step;
  // `scanId` and `folderIndex` are left out of `rest`, so the history checkpoint no longer marks
  // letters as seen.
  const { labels, epoch, scanId, folderIndex, phase: _, ...rest } = checkpoint;
  const folder = labels[folderIndex];
  if (folder) {
    const { path } = folder;
    // Read before anything is deleted: it throws if the folder's record is damaged or belongs to
    // another mailbox or numbering. The record's list of failed letters is kept below.
    const state = await createGmailCopies(step, checkpoint).folderState(path);
    await archive.pruneUnseen(account.id, path, epoch, scanId);
    await archive.pruneEpochs(account.id, path, epoch);
    await archive.setFolder(account.id, path, { ...state, backfillTo: 0, ready: true });
    await save(step, { ...checkpoint, folderIndex: folderIndex + 1 });
  } else {
    // Only now, because letters may have been copied from a folder that was renamed.
    await archive.removeUnlisted(account.id);
    await save(step, { ...rest, labels, epoch, phase: 'history', page: null });
  }
  onChange();
  // Continue in any case: after the end, changes made since the comparison remain to be applied.
  return true;
}

/** Writes the rows of one step, then saves the remaining ones. An error is thrown after that. */
async function processPagePrefix<Row>(
  step: GmailStep,
  rows: readonly Row[],
  write: (row: Row) => Promise<boolean>,
  after: (left: Row[], taken: number) => GmailArchiveCheckpoint,
): Promise<void> {
  const deadline = performance.now() + BATCH_MS;
  let taken = 0;
  let hasChanged = false;
  let failure: { error: unknown } | undefined;
  for (const row of rows.slice(0, STEP_LIMIT)) {
    try {
      // The write stands first in the expression. The other way round, it would be skipped after
      // the first change.
      hasChanged = (await write(row)) || hasChanged;
    } catch (error) {
      step.signal.throwIfAborted();
      // Nothing was written, so there is no progress to save. If the third of 12 letters fails
      // instead, the other 10 are saved before the error is thrown, and the next step begins with
      // the failed one.
      if (taken === 0) throw error;
      failure = { error };
      break;
    }
    taken += 1;
    if (performance.now() >= deadline) break;
  }
  await save(step, after(rows.slice(taken), taken));
  if (hasChanged) step.onChange();
  if (failure) throw failure.error;
}
