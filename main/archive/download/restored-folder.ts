import { isOtherLetter } from '../../../shared/mail/letter-identity.ts';
import type { ArchiveMailboxWindow, ArchiveSummary } from '../../mail/access/mail-access.ts';
import type { ImapFolderState } from '../store/archive-folder-state.ts';
import type { FolderStep } from './folder-step.ts';
import { intactRecord } from './intact-record.ts';
import { scanWindow } from './window-scan.ts';

/** Usually the newest letter is unchanged, and no more have to be compared. */
const FIRST_LOOK = 1;
const LONGEST_LOOK = 48;

/**
 * Notices that a server was restored from a backup, and has the folder compared again. Such a server continues numbering
 * at the backup's last letter, so the newest UIDs may now belong to other letters. Their copies are deleted. No counter
 * of the server tells this, so the newest stored letter is compared whenever the folder is opened.
 */
export async function noticeRestoredFolder(
  step: FolderStep,
  window: ArchiveMailboxWindow,
  state: ImapFolderState,
): Promise<void> {
  const { archive, account, path, onChange } = step;
  const { uidValidity, headUid } = state;
  const { unchanged, newest, hasReplaced } = await findUnchanged(step, window);
  if (!hasReplaced && window.headUid >= headUid) return;
  // All copies above the unchanged letter are of letters that the backup doesn't have.
  if (unchanged > 0 || hasReplaced) {
    await archive.reconcile(account.id, path, uidValidity, unchanged + 1, newest, []);
  }
  // The backup also has older flags, so the known state is discarded. Letters above the unchanged one are downloaded
  // next, and an audit compares all others.
  for (const known of ['followed', 'compared', 'audited'] as const) delete state[known];
  const present = newest > 0 ? headUid : 0;
  Object.assign(state, { headUid: unchanged || present, floorUid: 1, auditAfter: 0 });
  await archive.setFolder(account.id, path, state);
  onChange();
}

/** Finds the newest letter that is the same here and on the server; 0 if there is none. `newest` is the newest stored one. */
async function findUnchanged(
  { archive, account, path, signal }: FolderStep,
  { uidValidity, list: read, nearestUid }: ArchiveMailboxWindow,
) {
  let newest = 0;
  let hasReplaced = false;
  let beforeUid: number | undefined;
  for (let limit = FIRST_LOOK; ; limit = LONGEST_LOOK) {
    const { messages } = await archive.listPage(account.id, path, uidValidity, { beforeUid, limit: 1 });
    const last = messages[0]?.uid;
    if (last === undefined) return { unchanged: 0, newest, hasReplaced };
    newest ||= last;
    const range = { first: 1, last, downwards: true, limit };
    const listed = await scanWindow<ArchiveSummary>({ ...range, read, nearestUid });
    signal.throwIfAborted();
    for (const row of listed.rows.toReversed()) {
      const letter = await intactRecord(archive.get(row));
      if (!letter) continue;
      // A size of 0 means that the server can't read the letter. Then the local copy is the only one and is kept.
      if (row.size === 0 || !isOtherLetter(letter, row)) return { unchanged: row.uid, newest, hasReplaced };
      hasReplaced = true;
    }
    beforeUid = listed.first;
  }
}
