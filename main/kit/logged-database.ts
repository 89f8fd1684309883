import { DatabaseSync } from 'node:sqlite';
import { sqliteCode } from './storage-failure.ts';

const SQLITE_IOERR = 10;
const PATIENCE_MS = 5_000;

/**
 * Opens a database with a write-ahead log. A full disk may have no room for the file with which connections share the log;
 * who is alone needs none: what is stored can still be read, and writes succeed again as soon as there is room.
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
