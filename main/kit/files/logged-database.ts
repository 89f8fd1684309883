import { DatabaseSync } from 'node:sqlite';
import { sqliteCode } from './storage-failure.ts';

const SQLITE_IOERR = 10;
const PATIENCE_MS = 5_000;

/**
 * Opens a database with a write-ahead log. On a full disk there may be no room for the log's shared-memory file, so the
 * connection then locks the database for itself: stored data stays readable, and writes succeed again once there is room.
 */
export function openLoggedDatabase(path: string): DatabaseSync {
  try {
    return open(path, 'NORMAL');
  } catch (error) {
    if (sqliteCode(error) !== SQLITE_IOERR) throw error;
    return open(path, 'EXCLUSIVE');
  }
}

function open(path: string, locking: 'NORMAL' | 'EXCLUSIVE'): DatabaseSync {
  const database = new DatabaseSync(path, { timeout: PATIENCE_MS });
  try {
    database.exec(`PRAGMA locking_mode = ${locking}; PRAGMA journal_mode = WAL`);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}
