/*
 * Deletes stored messages in bounded steps, together with the folder and account records that
 * depend on them, and pages through the names of files left to delete. The three deletions follow
 * one pattern: each call removes at most `DELETED_AT_ONCE` messages in a transaction, and only a
 * call that gets fewer also clears the remaining records. Triggers on `messages` put the names of
 * the deleted messages' files into `garbage`. `garbageAfter` reads them from there, and
 * `forgetGarbage` drops them.
 */
import type { ArchiveFolderEntry } from '../archive-folder-entry.ts';
import { accountKey, epochKeys, folderKey } from '../archive-keys.ts';
import type { IndexDatabase } from './index-database.ts';
import { DELETED_AT_ONCE, QUERY_BATCH } from './schema.ts';

/**
 * Deletes folders or an account step by step. Each call returns the number of deleted messages; fewer than
 * `DELETED_AT_ONCE` means finished. Other records go last, so that an interrupted deletion is repeated.
 */
export function removalOperations(index: IndexDatabase) {
  const { sql } = index;
  return {
    /** Deletes the copies of folders that the account's folder list no longer has. */
    removeUnlisted(accountId: string): number {
      const account = accountKey(index.keys, accountId);
      const list = sql.get`SELECT data FROM account_folders WHERE account = ${account}`;
      // Without a stored list there is nothing to compare with. Treating that as an empty list
      // would delete every known folder of the account.
      if (!list) return 0;
      const listed = index.open(account, list.data as Uint8Array) as ArchiveFolderEntry[];
      const kept = new Set(listed.map(({ path }) => folderKey(index.keys, accountId, path)));
      // Folders to delete are found through `folder_state` alone, so its rows must outlive the
      // messages. If they went first, the next call would no longer find what is left.
      const known = sql.all`SELECT folder FROM folder_state WHERE account = ${account}`;
      const gone = known.map(({ folder }) => folder as string).filter((folder) => !kept.has(folder));
      if (gone.length === 0) return 0;
      // One JSON parameter carries any number of folders, so the SQL text stays the same and its
      // prepared statement can be reused.
      const folders = JSON.stringify(gone);
      return index.transaction(() => {
        const { changes } = sql.run`
          DELETE FROM messages WHERE id IN (
            SELECT id FROM messages WHERE folder IN (SELECT value FROM json_each(${folders}))
            LIMIT ${DELETED_AT_ONCE}
          )`;
        // With 1,200 messages the calls return 512, 512 and 176, and the third clears the other
        // records. With exactly 1,024 the third deletes no message and returns 0, but still clears
        // them.
        if (Number(changes) === DELETED_AT_ONCE) return DELETED_AT_ONCE;
        sql.run`DELETE FROM archive_scan_seen WHERE folder IN (SELECT value FROM json_each(${folders}))`;
        sql.run`DELETE FROM folder_state WHERE folder IN (SELECT value FROM json_each(${folders}))`;
        return Number(changes);
      });
    },

    /** Deletes the folder's messages of every other UIDVALIDITY. */
    pruneEpochs(accountId: string, path: string, uidValidity: string | undefined): number {
      const { folder, epoch } = epochKeys(index.keys, accountId, path, uidValidity);
      return index.transaction(() => {
        const { changes } = sql.run`
          DELETE FROM messages WHERE id IN (
            SELECT id FROM messages WHERE folder = ${folder} AND epoch <> ${epoch} LIMIT ${DELETED_AT_ONCE}
          )`;
        if (Number(changes) === DELETED_AT_ONCE) return DELETED_AT_ONCE;
        // A trigger has already removed the marks of the deleted messages. This removes marks that
        // have no stored message.
        sql.run`DELETE FROM archive_scan_seen WHERE folder = ${folder} AND epoch <> ${epoch}`;
        return Number(changes);
      });
    },

    removeAccount(accountId: string): number {
      const account = accountKey(index.keys, accountId);
      return index.transaction(() => {
        const { changes } = sql.run`
          DELETE FROM messages WHERE id IN (
            SELECT id FROM messages WHERE account = ${account} LIMIT ${DELETED_AT_ONCE}
          )`;
        if (Number(changes) === DELETED_AT_ONCE) return DELETED_AT_ONCE;
        sql.run`DELETE FROM account_folders WHERE account = ${account}`;
        sql.run`DELETE FROM sync_checkpoints WHERE account = ${account}`;
        sql.run`DELETE FROM archive_scan_seen WHERE account = ${account}`;
        sql.run`DELETE FROM folder_state WHERE account = ${account}`;
        return Number(changes);
      });
    },

    /** Returns the next files to delete, ordered by name. */
    garbageAfter(blob: string): string[] {
      // The last name returned serves as the next `blob`. The strict comparison moves past names
      // that are still listed, so a file that couldn't be deleted doesn't hold up the pass.
      const rows = sql.all`SELECT blob FROM garbage WHERE blob > ${blob} ORDER BY blob LIMIT ${QUERY_BATCH}`;
      return rows.map((row) => row.blob as string);
    },

    // Call this once the files are gone: the row is the last record of a file, and without it
    // nothing would lead to the file again.
    forgetGarbage(blobs: readonly string[]): void {
      index.transaction(() => {
        for (const blob of blobs) sql.run`DELETE FROM garbage WHERE blob = ${blob}`;
      });
    },
  };
}
