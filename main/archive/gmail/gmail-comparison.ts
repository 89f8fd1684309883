import { errorCode, UserError } from '../../../shared/user-error.ts';
import type { GmailArchiveCatalog } from '../../gmail/archive-source.ts';
import { intactRecord } from '../download/intact-record.ts';
import { archiveMethodChanged, preservedMethodArchive } from '../store/copy-mark.ts';
import {
  catalogChanged,
  type GmailArchiveCheckpoint,
  isCurrentCheckpoint,
  newComparison,
} from './gmail-checkpoint.ts';
import { finishFull, followHistory, fullPage, prepareFull } from './gmail-phases.ts';
import type { GmailStep } from './gmail-step.ts';

/**
 * Brings the copy of a mailbox one piece further and tells whether there is more to do. First the whole mailbox is
 * compared with the copy, folder by folder; from then on the copy follows Gmail's history.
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
    const isFirstLook = job.refreshedAt === undefined;
    const catalog = await step.getCatalog();
    const isSame =
      checkpoint &&
      !job.retriesFailures &&
      !catalogChanged(checkpoint, catalog) &&
      !(isFirstLook && (await hasOtherNumbers(step, checkpoint)));
    if (!checkpoint || !isSame) checkpoint = await startFull(step, catalog);
  }
  try {
    return await continueFrom(step, checkpoint);
  } catch (error) {
    signal.throwIfAborted();
    if (await canGoOn(step, error)) return true;
    throw error;
  }
}

/** After an older index was put in its place, Gmail's letters get numbers that belong to others in the copy. */
async function hasOtherNumbers(
  { archive, mail, account, signal }: GmailStep,
  { labels, epoch }: GmailArchiveCheckpoint,
): Promise<boolean> {
  for (const { path } of labels) {
    const [newest] = (await archive.listPage(account.id, path, epoch, { limit: 1 })).messages;
    if (!newest?.emailId) continue;
    const [found] = await mail.archiveInspect(account, { ids: [newest.emailId], labels }, signal);
    return found?.uid !== newest.uid;
  }
  return false;
}

async function storedCheckpoint({ archive, account }: GmailStep): Promise<GmailArchiveCheckpoint | null> {
  // Only this program writes it, and the archive is sealed.
  return (await intactRecord(archive.getSyncCheckpoint(account.id))) as GmailArchiveCheckpoint | null;
}

async function startFull(step: GmailStep, catalog: GmailArchiveCatalog) {
  const { archive, account, job } = step;
  const [folders, previous] = await Promise.all([
    intactRecord(archive.getFolders(account.id)),
    storedCheckpoint(step),
  ]);
  const left = previous && 'removedFolders' in previous ? previous.removedFolders : [];
  const known = [...(folders ?? []).map(({ path }) => path), ...left];
  const checkpoint = newComparison(account, catalog, known);
  await archive.setSyncCheckpoint(account.id, checkpoint);
  job.retriesFailures = false;
  return checkpoint;
}

async function continueFrom(step: GmailStep, checkpoint: GmailArchiveCheckpoint): Promise<boolean> {
  if (checkpoint.phase === 'prepare') return prepareFull(step, checkpoint);
  if (checkpoint.phase === 'full') return fullPage(step, checkpoint);
  if (checkpoint.phase !== 'prune') return followHistory(step, checkpoint);
  if (checkpoint.folderIndex === 0) {
    // Letters of folders that were made or renamed meanwhile have been passed by.
    const catalog = await step.getCatalog();
    if (catalogChanged(checkpoint, catalog)) {
      await startFull(step, catalog);
      return true;
    }
  }
  return finishFull(step, checkpoint);
}

/** Finds another way on when Gmail or the archive has lost what the step relied on. */
async function canGoOn(step: GmailStep, error: unknown): Promise<boolean> {
  const code = errorCode(error) ?? '';
  const checkpoint = await storedCheckpoint(step);
  const hasLostPage = code === 'GMAIL_ARCHIVE_PAGE_EXPIRED';
  if (hasLostPage && checkpoint?.pageToken && checkpoint.phase !== 'full') {
    const restarted = { ...checkpoint, pageToken: null, page: null };
    await step.archive.setSyncCheckpoint(step.account.id, restarted);
    return true;
  }
  // The last is said of letters that were noted before their numbers were made anew.
  const mustCompare =
    hasLostPage || ['GMAIL_HISTORY_EXPIRED', 'GMAIL_ARCHIVE_LOST', 'STALE_MAILBOX'].includes(code);
  // What Gmail says when it is asked for a label that was deleted or renamed.
  const mayLackFolder = ['FOLDER_MISSING', 'GMAIL_API_INVALID'].includes(code);
  if (!mustCompare && !mayLackFolder) return false;
  const catalog = await step.getCatalog();
  if (!mustCompare && checkpoint && !catalogChanged(checkpoint, catalog)) return false;
  await startFull(step, catalog);
  return true;
}
