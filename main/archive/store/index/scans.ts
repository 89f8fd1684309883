/*
 * Matches the stored messages of one folder epoch with what a full scan has seen. `markScanSeen`
 * writes the marks in batches, and `pruneUnseen` then walks the messages by position and deletes
 * those without this scan's mark. All marks must be written before the first pruning, or messages
 * still to be marked would be deleted. The caller passes `last` back as `after` until fewer than
 * `DELETED_AT_ONCE` are deleted.
 */
import { isIdentifier } from '../../../../shared/text.ts';
import { UserError } from '../../../../shared/user-error.ts';
import { epochKeys, requireUid } from '../archive-keys.ts';
import type { IndexDatabase } from './index-database.ts';
import { DELETED_AT_ONCE } from './schema.ts';

const MAX_SCAN_BATCH = 1000;

/** A full scan marks every message that it sees. Messages without its mark are gone from the server. */
export function scanOperations(index: IndexDatabase) {
  const { sql } = index;
  return {
    markScanSeen(
      accountId: string,
      path: string,
      uidValidity: string | undefined,
      scan: string,
      uids: readonly number[],
    ): void {
      if (!isIdentifier(scan) || uids.length > MAX_SCAN_BATCH) {
        throw new UserError('Некорректный пакет сверки архива.');
      }
      const { account, folder, epoch, origin } = epochKeys(index.keys, accountId, path, uidValidity);
      index.transaction(() => {
        for (const uid of uids) {
          // Must be the same number as in `messages.position`, because pruning compares the two.
          const position = origin + requireUid(uid);
          // A position holds one mark only, that of the latest scan. Repeating a batch is
          // harmless, but a second scan of the same epoch takes marks away from the first.
          sql.run`
            INSERT INTO archive_scan_seen (epoch, position, account, folder, scan)
            VALUES (${epoch}, ${position}, ${account}, ${folder}, ${scan})
            ON CONFLICT (epoch, position) DO UPDATE SET scan = excluded.scan`;
        }
      });
    },

    /**
     * Deletes up to `DELETED_AT_ONCE` messages that the scan has not seen. Returns the position at which to continue,
     * and which of the messages in `writing` the scan has not seen either.
     */
    pruneUnseen(
      accountId: string,
      path: string,
      uidValidity: string | undefined,
      scan: string,
      writing: readonly number[],
      after: number,
    ): { deleted: number; unseen: number[]; last: number } {
      if (!isIdentifier(scan)) throw new UserError('Некорректная сверка архива.');
      const { epoch } = epochKeys(index.keys, accountId, path, uidValidity);
      return index.transaction(() => {
        // The query below finds stored rows only, so messages still being written are checked here
        // and left to the caller. `writing` holds positions, not UIDs.
        const unseen = writing.filter((position) => {
          return !sql.get`
            SELECT 1 FROM archive_scan_seen
            WHERE epoch = ${epoch} AND position = ${position} AND scan = ${scan}`;
        });
        const gone = sql.all`
          SELECT id, position FROM messages WHERE epoch = ${epoch} AND position > ${after} AND NOT EXISTS (
            SELECT 1 FROM archive_scan_seen AS seen
            WHERE seen.epoch = messages.epoch AND seen.position = messages.position AND seen.scan = ${scan}
          ) ORDER BY position LIMIT ${DELETED_AT_ONCE}` as { id: string; position: number }[];
        for (const { id } of gone) sql.run`DELETE FROM messages WHERE id = ${id}`;
        // A short batch means the walk has reached the end, so marks left by other scans can go.
        if (gone.length < DELETED_AT_ONCE) {
          sql.run`DELETE FROM archive_scan_seen WHERE epoch = ${epoch} AND scan <> ${scan}`;
        }
        // With 600 unseen messages at positions 1 to 600 and `after` 0, the first call returns
        // `last` 512 and the second 600. If nothing was deleted, `last` stays at `after`.
        return { deleted: gone.length, unseen, last: gone.at(-1)?.position ?? after };
      });
    },
  };
}
