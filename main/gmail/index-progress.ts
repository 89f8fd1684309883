import { readFile } from 'node:fs/promises';
import type { DatabaseSync } from 'node:sqlite';
import { fileSize } from '../kit/file-size.ts';
import { removeFile } from '../kit/held-files.ts';
import { replaceFile } from '../kit/replace-file.ts';

/**
 * Detects an index that was replaced by an older copy or separated from its log. Such an index would assign numbers
 * that other letters already have, so that deleting one letter could delete another. The index counts how often it
 * was opened and closed, and a small file beside it stores the last count.
 */
export async function readProgress(path: string) {
  const file = `${path}.progress`;
  const text = await readFile(file, 'latin1').catch(() => '');
  const [, digits, needsLog] = /^(\d+)( with log)?$/.exec(text) ?? [];
  const known = Number(digits ?? 0);
  const hasLog = (await fileSize(`${path}-wal`)) !== undefined;

  /**
   * Increases the count in the database. Returns a function that records it in the file, to be called once the
   * database has been written.
   */
  function count(database: DatabaseSync, isOpen = false): () => Promise<void> {
    let content: string;
    try {
      // A new index continues the old count. Otherwise an older copy of the former index could pass for it.
      content = String(Math.max(countOf(database), known) + 1);
      database.exec(`PRAGMA user_version = ${content}`);
      if (isOpen && database.prepare('PRAGMA journal_mode').get()?.journal_mode === 'wal') {
        content += ' with log';
      }
    } catch {
      // A full disk must not prevent reading mail.
      return () => removeFile(file).catch(() => {});
    }
    return () => replaceFile(file, Buffer.from(content)).catch(() => removeFile(file).catch(() => {}));
  }

  return {
    isBehind(database: DatabaseSync): boolean {
      const count = countOf(database);
      // A program killed while closing may have deleted the log already, but then the count is higher.
      return count < known || (count === known && needsLog !== undefined && !hasLog);
    },
    noteOpened: (database: DatabaseSync) => count(database, true)(),
    count,
  };
}

const countOf = (database: DatabaseSync) =>
  Number(database.prepare('PRAGMA user_version').get()?.user_version);
