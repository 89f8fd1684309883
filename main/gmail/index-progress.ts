import { readFile } from 'node:fs/promises';
import type { DatabaseSync } from 'node:sqlite';
import { fileSize } from '../kit/file-size.ts';
import { removeFile } from '../kit/held-files.ts';
import { replaceFile } from '../kit/replace-file.ts';

/**
 * The index counts how often it was opened and closed, and a small file beside it knows the last count. Somebody may put an
 * older copy in its place, or leave its log behind. It would then give letters numbers that are others' already, and a
 * click on one letter would delete another.
 */
export async function readProgress(path: string) {
  const file = `${path}.progress`;
  const text = await readFile(file, 'latin1').catch(() => '');
  const [, digits, needsLog] = /^(\d+)( with log)?$/.exec(text) ?? [];
  const known = Number(digits ?? 0);
  const hasLog = (await fileSize(`${path}-wal`)) !== undefined;

  /** Counts on, and gives what is to be done once the database has it for certain. */
  function count(database: DatabaseSync, isOpen = false): () => Promise<void> {
    let content: string;
    try {
      // A new index counts on, or an older copy of the former one could pass for it.
      content = String(Math.max(countOf(database), known) + 1);
      database.exec(`PRAGMA user_version = ${content}`);
      if (isOpen && database.prepare('PRAGMA journal_mode').get()?.journal_mode === 'wal') {
        content += ' with log';
      }
    } catch {
      // A full disk is no reason to read no mail.
      return () => removeFile(file).catch(() => {});
    }
    return () => replaceFile(file, Buffer.from(content)).catch(() => removeFile(file).catch(() => {}));
  }

  return {
    isBehind(database: DatabaseSync): boolean {
      const count = countOf(database);
      // Who is killed while closing may have no log any more, but has counted on.
      return count < known || (count === known && needsLog !== undefined && !hasLog);
    },
    noteOpened: (database: DatabaseSync) => count(database, true)(),
    count,
  };
}

const countOf = (database: DatabaseSync) =>
  Number(database.prepare('PRAGMA user_version').get()?.user_version);
