import { DatabaseSync } from 'node:sqlite';
import { sqliteCode } from '../kit/files/storage-failure.ts';

const SQLITE_BUSY = 5;

/**
 * Locks a file, or returns undefined if another program has locked it. The system releases the lock when the process
 * ends. Node has no file locks, so this uses the lock of an empty database.
 */
export function takeFileLock(path: string): DatabaseSync | undefined {
  const file = new DatabaseSync(path);
  try {
    // A journal on disk would remain after the program was killed.
    file.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
    return file;
  } catch (error) {
    file.close();
    if (sqliteCode(error) === SQLITE_BUSY) return undefined;
    throw error;
  }
}
