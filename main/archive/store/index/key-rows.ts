import { isDiskFull, isReadOnly } from '../archive-error.ts';
import type { ArchiveKeys } from '../archive-keys.ts';
import type { IndexDatabase } from './index-database.ts';

export function keyOperations(index: IndexDatabase) {
  const { sql } = index;
  const wrappedKey = () => {
    const row = sql.get`SELECT wrapped FROM archive_key WHERE id = 1` as { wrapped: Uint8Array } | undefined;
    return row?.wrapped;
  };
  return {
    wrappedKey,
    /** Stores the key unless there already is one, and returns the stored key. */
    addWrappedKey(wrapped: Uint8Array): Uint8Array {
      sql.run`INSERT OR IGNORE INTO archive_key (id, wrapped) VALUES (1, ${wrapped})`;
      return wrappedKey() ?? wrapped;
    },
    /** Unlocks the archive for all other operations. Files that a crash left half written become garbage. */
    unlock(keys: ArchiveKeys): void {
      index.unlock(keys);
      try {
        index.transaction(() => {
          sql.run`INSERT OR IGNORE INTO garbage (blob) SELECT blob FROM staging`;
          sql.run`DELETE FROM staging`;
        });
      } catch (error) {
        // Mail can still be read from a full or write-protected disk. The next opening tries the cleanup again.
        if (!isDiskFull(error) && !isReadOnly(error)) throw error;
      }
    },
  };
}
