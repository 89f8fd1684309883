import { isOtherLetter } from '../../mail/known-letter.ts';
import type { ArchiveMailboxWindow, ArchiveSummary } from '../../mail/mail-provider.ts';
import type { ImapFolderState } from '../store/archive-folder-state.ts';
import type { FolderStep } from './folder-scan.ts';
import { intactRecord } from './intact-record.ts';
import { scanWindow, type UidRange } from './window-scan.ts';

/** Usually the newest letter is unchanged, and no more have to be compared. */
const FIRST_LOOK = 1;
const LONGEST_LOOK = 48;

/**
 * Deletes copies whose UIDs now belong to other letters, and has the new letters downloaded. A server restored from a
 * backup continues numbering at the backup's last letter, so only the newest UIDs can be ambiguous.
 */
export async function dropReplacedLetters(
  step: FolderStep,
  window: ArchiveMailboxWindow,
  state: ImapFolderState,
): Promise<void> {
  const { archive, account, path, retriesFailures, onChange } = step;
  const { uidValidity, headUid, followed } = state;
  const { changes } = window;
  const countsFromBackup = followed && changes && BigInt(changes.modseq) < BigInt(followed.modseq);
  if (window.headUid === headUid && !countsFromBackup && !retriesFailures) return;

  const replaced = await findReplaced(step, window);
  if (!replaced) return;
  const { first, last } = replaced;
  await archive.reconcile(account.id, path, uidValidity, first, last, []);
  // The backup also has older flags, so the known state is discarded.
  for (const known of ['followed', 'compared', 'audited'] as const) delete state[known];
  Object.assign(state, { headUid: first - 1, auditAfter: 0 });
  await archive.setFolder(account.id, path, state);
  onChange();
}

/** Returns the UIDs from the first replaced letter to the newest stored one. */
async function findReplaced(
  { archive, account, path, signal }: FolderStep,
  { uidValidity, list: read, nearestUid }: ArchiveMailboxWindow,
): Promise<UidRange | undefined> {
  let replaced: UidRange | undefined;
  let beforeUid: number | undefined;
  for (let limit = FIRST_LOOK; ; limit = LONGEST_LOOK) {
    const { messages } = await archive.listPage(account.id, path, uidValidity, { beforeUid, limit: 1 });
    const last = messages[0]?.uid;
    if (last === undefined) return replaced;
    const range = { first: 1, last, downwards: true, limit };
    const listed = await scanWindow<ArchiveSummary>({ ...range, read, nearestUid });
    signal.throwIfAborted();
    for (const row of listed.rows.toReversed()) {
      const letter = await intactRecord(archive.get(row));
      if (!letter) continue;
      // A size of 0 means that the server can't read the letter. Then the local copy is the only one and is kept.
      if (row.size === 0 || !isOtherLetter(letter, row)) return replaced;
      replaced = { first: row.uid, last: replaced?.last ?? last };
    }
    beforeUid = listed.first;
  }
}
