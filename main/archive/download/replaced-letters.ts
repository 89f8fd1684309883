import type { MessageSummary } from '../../../shared/mail/message.ts';
import { isOtherLetter } from '../../mail/known-letter.ts';
import type { ArchiveMailboxWindow } from '../../mail/mail-provider.ts';
import type { ImapFolderState } from '../store/archive-folder-state.ts';
import type { FolderStep } from './folder-scan.ts';

/** Usually the newest letter is unchanged, and no more have to be compared. */
const FIRST_LOOK = 1;
const LONGEST_LOOK = 48;

/**
 * Deletes copies whose UIDs now belong to other letters, and has the new letters downloaded. A server restored from a
 * backup continues numbering at the backup's last letter, so only the newest UIDs can be ambiguous.
 */
export async function dropReplacedLetters(
  { archive, account, path, signal, retriesFailures, onChange }: FolderStep,
  window: ArchiveMailboxWindow,
  state: ImapFolderState,
): Promise<void> {
  const { uidValidity, headUid, followed } = state;
  const { changes } = window;
  const countsFromBackup = followed && changes && BigInt(changes.modseq) < BigInt(followed.modseq);
  if (window.headUid === headUid && !countsFromBackup && !retriesFailures) return;

  const seen: MessageSummary[] = [];
  let hasReplaced = false;
  for (let limit = FIRST_LOOK; ; limit = LONGEST_LOOK) {
    const beforeUid = seen.at(-1)?.uid;
    const { messages } = await archive.listPage(account.id, path, uidValidity, { beforeUid, limit });
    const newest = messages[0]?.uid ?? 0;
    const stored = messages.filter(({ uid }) => uid > newest - LONGEST_LOOK);
    const oldest = stored.at(-1)?.uid;
    if (oldest === undefined) break;
    const listed = new Map((await window.list(oldest, newest)).map((row) => [row.uid, row]));
    signal.throwIfAborted();
    const same = stored.findIndex((letter) => {
      const row = listed.get(letter.uid);
      // A size of 0 means that the server can't read the letter. Then the local copy is the only one and is kept.
      const isOther = row !== undefined && row.size > 0 && isOtherLetter(letter, row);
      hasReplaced ||= isOther;
      return row && !isOther;
    });
    seen.push(...stored.slice(0, same < 0 ? undefined : same));
    if (same >= 0) break;
  }
  const lowest = seen.at(-1)?.uid;
  if (!hasReplaced || lowest === undefined) return;
  await archive.applyMessageChanges(seen);
  // The backup also has older flags, so the known state is discarded.
  for (const known of ['followed', 'compared', 'audited'] as const) delete state[known];
  Object.assign(state, { headUid: lowest - 1, auditAfter: 0 });
  await archive.setFolder(account.id, path, state);
  onChange();
}
