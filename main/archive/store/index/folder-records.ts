/*
 * Stores folder lists, folder states and sync checkpoints as encrypted rows. Rows are found by
 * keys derived from the account id, or from the account id and the folder path. Each value is
 * sealed together with an identity and has to be opened with the same one, so every reader must
 * build the identity exactly as the writer did. Missing rows are read as null.
 */
import type { ArchiveFolderEntry } from '../archive-folder-entry.ts';
import type { ArchiveFolderState } from '../archive-folder-state.ts';
import { accountKey, epochName, folderKey } from '../archive-keys.ts';
import type { IndexDatabase } from './index-database.ts';

/**
 * The result of a query for one row, undefined if there is none.
 */
type SealedRow = { data: Uint8Array } | undefined;

/** Stores the downloaders' own records. The archive encrypts them and doesn't interpret them. */
export function folderOperations(index: IndexDatabase) {
  const { sql } = index;
  // Keeps a checkpoint from being decrypted as the folder list, which is stored by account too.
  const checkpointIdentity = (account: string) => `velmora-mail/archive/checkpoint/v1${account}`;

  return {
    getFolders(accountId: string): ArchiveFolderEntry[] | null {
      const account = accountKey(index.keys, accountId);
      const row = sql.get`SELECT data FROM account_folders WHERE account = ${account}` as SealedRow;
      return row ? (index.open(account, row.data) as ArchiveFolderEntry[]) : null;
    },

    replaceFolders(accountId: string, folders: readonly ArchiveFolderEntry[]): void {
      const account = accountKey(index.keys, accountId);
      const data = index.seal(account, folders);
      sql.run`INSERT OR REPLACE INTO account_folders (account, data) VALUES (${account}, ${data})`;
    },

    // A damaged record makes this throw, whereas `getFolderStates` returns null for it.
    getFolder(accountId: string, path: string): ArchiveFolderState | null {
      const folder = folderKey(index.keys, accountId, path);
      const row = sql.get`SELECT data FROM folder_state WHERE folder = ${folder}` as SealedRow;
      return row ? (index.open(folder, row.data) as ArchiveFolderState) : null;
    },

    /** Returns null for a folder whose record is missing or damaged. */
    getFolderStates(accountId: string, paths: readonly string[]): (ArchiveFolderState | null)[] {
      const account = accountKey(index.keys, accountId);
      const rows = sql.all`SELECT folder, data FROM folder_state WHERE account = ${account}`;
      // One query reads all folders of the account, and the map then finds each path by its key.
      // The result therefore has the length and order of `paths`, and rows of other folders are
      // ignored.
      const records = new Map(
        (rows as { folder: string; data: Uint8Array }[]).map((row) => [row.folder, row]),
      );
      return paths.map((path) => {
        const record = records.get(folderKey(index.keys, accountId, path));
        // The `try` is inside the loop, so that one damaged record doesn't lose the states of the
        // other folders.
        try {
          return record ? (index.open(record.folder, record.data) as ArchiveFolderState) : null;
        } catch {
          return null;
        }
      });
    },

    setFolder(accountId: string, path: string, state: ArchiveFolderState): void {
      // The account is stored in its own column because a folder key finds only a single row.
      // `getFolderStates` and `folderMailboxIds` select by it.
      const account = accountKey(index.keys, accountId);
      const folder = folderKey(index.keys, accountId, path);
      const { uidValidity } = state;
      // The value is converted before it is stored, so reading the state returns the result of
      // `epochName` and not the original value. A state without `uidValidity` stays as it is.
      const stored = uidValidity === undefined ? state : { ...state, uidValidity: epochName(uidValidity) };
      const data = index.seal(folder, stored);
      // A power failure may bring back an earlier state, but never one that is ahead of the stored messages.
      index.quickTransaction(() => {
        sql.run`INSERT OR REPLACE INTO folder_state (folder, account, data) VALUES (${folder}, ${account}, ${data})`;
      });
    },

    // Returns one entry for each stored folder, undefined where the state has no mailbox id. The
    // query sets no order, and a single damaged record makes the whole call fail.
    folderMailboxIds(accountId: string): (string | undefined)[] {
      const account = accountKey(index.keys, accountId);
      const rows = sql.all`SELECT folder, data FROM folder_state WHERE account = ${account}`;
      return (rows as { folder: string; data: Uint8Array }[]).map(
        ({ folder, data }) => (index.open(folder, data) as Partial<ArchiveFolderState>).mailboxId,
      );
    },

    getSyncCheckpoint(accountId: string): unknown {
      const account = accountKey(index.keys, accountId);
      const row = sql.get`SELECT data FROM sync_checkpoints WHERE account = ${account}` as SealedRow;
      return row ? index.open(checkpointIdentity(account), row.data) : null;
    },

    setSyncCheckpoint(accountId: string, checkpoint: unknown): void {
      const account = accountKey(index.keys, accountId);
      // Clearing a checkpoint removes its row, so the next read returns null, just as for an
      // account that never had one.
      if (checkpoint === null || checkpoint === undefined) {
        sql.run`DELETE FROM sync_checkpoints WHERE account = ${account}`;
        return;
      }
      const data = index.seal(checkpointIdentity(account), checkpoint);
      sql.run`INSERT OR REPLACE INTO sync_checkpoints (account, data) VALUES (${account}, ${data})`;
    },
  };
}
