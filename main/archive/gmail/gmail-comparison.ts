import { errorCode, UserError } from '../../../shared/user-error.ts';
import { intactRecord } from '../download/intact-record.ts';
import { archiveMethodChanged, preservedMethodArchive } from '../store/copy-mark.ts';
import type { GmailArchiveCatalog } from './archive-source.ts';
import {
  catalogChanged,
  type GmailArchiveCheckpoint,
  isCurrentCheckpoint,
  newComparison,
} from './gmail-checkpoint.ts';
import { finishFull, followHistory, fullPage, prepareFull } from './gmail-phases.ts';
import type { GmailStep } from './gmail-step.ts';

/**
 * Continues the copy of a mailbox by one step. Returns true if more remains to be done. First the whole mailbox is
 * compared folder by folder; then the copy follows Gmail's history.
 */
export async function runGmailStep(step: GmailStep): Promise<boolean> {
  const { archive, account, job, signal } = step;
  const stored = await storedCheckpoint(step);
  if (archiveMethodChanged(account, stored)) {
    const hasCopy = (await archive.getFolders(account.id)) !== null || (await archive.count(account.id)) > 0;
    if (hasCopy) throw new UserError(preservedMethodArchive);
  }
  let checkpoint = isCurrentCheckpoint(account, stored) ? stored : undefined;
  const isUpToDate = checkpoint?.phase === 'history' && !checkpoint.page && checkpoint.pageToken === null;
  if (!checkpoint || job.retriesFailures || step.isCatalogInvalidated() || isUpToDate) {
    const catalog = await step.getCatalog();
    const isSame =
      checkpoint &&
      !job.retriesFailures &&
      !catalogChanged(checkpoint, catalog) &&
      (job.areUidsChecked || !(await hasOtherNumbers(step, checkpoint)));
    if (!checkpoint || !isSame) checkpoint = await startFull(step, catalog);
    job.areUidsChecked = true;
  }
  try {
    return await continueFrom(step, checkpoint);
  } catch (error) {
    signal.throwIfAborted();
    if (await canGoOn(step, error)) return true;
    throw error;
  }
}

/**
 * Returns true if Gmail's letters have other UIDs than in the copy, after an older index was restored. It lacks the
 * highest UIDs, so the letter with the highest one is compared.
 */
async function hasOtherNumbers(
  { archive, mail, account, signal }: GmailStep,
  { labels, epoch }: GmailArchiveCheckpoint,
): Promise<boolean> {
  const pages = await Promise.all(
    labels.map(({ path }) => archive.listPage(account.id, path, epoch, { limit: 1 })),
  );
  const [latest] = pages.flatMap(({ messages }) => messages).sort((one, other) => other.uid - one.uid);
  if (!latest?.emailId) return false;
  const [found] = await mail.archiveInspect(account, { ids: [latest.emailId], labels }, signal);
  return found?.uid !== latest.uid;
}

async function storedCheckpoint({ archive, account }: GmailStep): Promise<GmailArchiveCheckpoint | null> {
  // No validation needed: only this program writes the checkpoint, and the archive encrypts it.
  return (await intactRecord(archive.getSyncCheckpoint(account.id))) as GmailArchiveCheckpoint | null;
}

async function startFull(step: GmailStep, catalog: GmailArchiveCatalog) {
  const { archive, account, job } = step;
  const checkpoint = newComparison(account, catalog);
  await archive.setSyncCheckpoint(account.id, checkpoint);
  job.retriesFailures = false;
  return checkpoint;
}

async function continueFrom(step: GmailStep, checkpoint: GmailArchiveCheckpoint): Promise<boolean> {
  if (checkpoint.phase === 'prepare') return prepareFull(step, checkpoint);
  if (checkpoint.phase === 'full') return fullPage(step, checkpoint);
  if (checkpoint.phase !== 'prune') return followHistory(step, checkpoint);
  if (checkpoint.folderIndex === 0) {
    // Letters in folders that were created or renamed during the comparison may have been missed.
    const catalog = await step.getCatalog();
    if (catalogChanged(checkpoint, catalog)) {
      await startFull(step, catalog);
      return true;
    }
  }
  return finishFull(step, checkpoint);
}

/** Decides after an error whether the copy can continue: from the first page of the history, or with a new comparison. */
async function canGoOn(step: GmailStep, error: unknown): Promise<boolean> {
  const code = errorCode(error) ?? '';
  const checkpoint = await storedCheckpoint(step);
  const hasLostPage = code === 'GMAIL_ARCHIVE_PAGE_EXPIRED';
  if (hasLostPage && checkpoint?.pageToken && checkpoint.phase !== 'full') {
    const restarted = { ...checkpoint, pageToken: null, page: null };
    await step.archive.setSyncCheckpoint(step.account.id, restarted);
    return true;
  }
  // `STALE_MAILBOX` concerns letters whose UIDs have been assigned again since they were recorded.
  const mustCompare =
    hasLostPage || ['GMAIL_HISTORY_EXPIRED', 'GMAIL_ARCHIVE_LOST', 'STALE_MAILBOX'].includes(code);
  // Gmail's errors for a label that was deleted or renamed.
  const mayLackFolder = ['FOLDER_MISSING', 'GMAIL_API_INVALID'].includes(code);
  if (!mustCompare && !mayLackFolder) return false;
  const catalog = await step.getCatalog();
  if (!mustCompare && checkpoint && !catalogChanged(checkpoint, catalog)) return false;
  await startFull(step, catalog);
  return true;
}
