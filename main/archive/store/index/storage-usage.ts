/*
 * Keeps and reports the bytes that each account's messages take up. `measureMessages` fills in
 * sizes missing from stored rows, while triggers adjust the totals as messages come and go. Both
 * only update an existing row of `storage_usage`, so `ensureUsageOwner` has to run first.
 */
import { archiveCorrupt, DAMAGED_MESSAGE_RECORD } from '../archive-error.ts';
import { accountKey } from '../archive-keys.ts';
import { encryptedBlobBytes } from '../message-frames.ts';
import type { IndexDatabase } from './index-database.ts';
import { type MessageRow, openMessage } from './message-record.ts';
import { QUERY_BATCH } from './schema.ts';

type CountedBytes = { byAccount: Record<string, number>; garbageBytes: number };

export function storageUsageOperations(index: IndexDatabase) {
  const { sql } = index;
  return {
    /** Counts some of the messages stored uncounted by earlier versions. Returns false when none is left. */
    measureMessages(): boolean {
      const rows = sql.all`
        SELECT id, account, blob, data FROM messages
        WHERE stored_bytes IS NULL ORDER BY id LIMIT ${QUERY_BATCH}` as (MessageRow & { account: string })[];
      if (rows.length === 0) return false;
      // A size and its share of the total must be stored together, or a repeated call would count
      // wrongly. Measured rows drop out of the query, so no cursor is needed: 300 rows take
      // batches of 128, 128 and 44, and the fourth call returns false.
      index.transaction(() => {
        for (const row of rows) {
          const { summary, size } = openMessage(index, row);
          // The account inside the opened record must match the row's, or the bytes would be added
          // to another account.
          if (accountKey(index.keys, summary.accountId) !== row.account) {
            throw archiveCorrupt(DAMAGED_MESSAGE_RECORD);
          }
          const bytes = encryptedBlobBytes(size);
          ensureUsageOwner(index, row.account, summary.accountId);
          // The usage triggers react to inserts and deletions, not to this update, so the total is
          // raised separately.
          sql.run`UPDATE messages SET stored_bytes = ${bytes} WHERE id = ${row.id}`;
          sql.run`UPDATE storage_usage SET bytes = bytes + ${bytes} WHERE account = ${row.account}`;
        }
      });
      return true;
    },

    /** Returns the next letters that share a file, in the order of `contents`. */
    sharedFiles(after: number): { contents: number; blobs: string[] } | undefined {
      // Rows whose `contents` is null fail the comparison and are left out. Pass the returned
      // `contents` as the next `after`.
      const row = sql.get`
        SELECT contents, json_group_array(blob) AS blobs FROM messages
        WHERE contents > ${after} GROUP BY contents HAVING COUNT(*) > 1 ORDER BY contents LIMIT 1`;
      return row && { contents: row.contents as number, blobs: JSON.parse(row.blobs as string) };
    },

    countedBytes(): CountedBytes {
      const accounts = sql.all`SELECT account, owner, bytes FROM storage_usage WHERE bytes > 0`;
      // `TOTAL` gives 0 for an empty table, where `SUM` would give null, and skips sizes not yet
      // measured.
      const garbage = sql.get`SELECT TOTAL(stored_bytes) AS bytes FROM garbage`;
      return {
        byAccount: Object.fromEntries(
          accounts.map(({ account, owner, bytes }) => [
            index.open(account as string, owner as Uint8Array) as string,
            bytes as number,
          ]),
        ),
        garbageBytes: garbage?.bytes as number,
      };
    },
  };
}

/** Creates the account's usage row, which must exist before its first message is stored. */
export function ensureUsageOwner(index: IndexDatabase, account: string, accountId: string): void {
  const { sql } = index;
  if (sql.get`SELECT 1 FROM storage_usage WHERE account = ${account}`) return;
  // `countedBytes` opens this value with the same account key to get the account ID back.
  const owner = index.seal(account, accountId);
  sql.run`INSERT INTO storage_usage (account, owner, bytes) VALUES (${account}, ${owner}, 0)`;
}
