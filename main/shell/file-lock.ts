import { DatabaseSync } from 'node:sqlite';
import { sqliteCode } from '../kit/storage-failure.ts';

const SQLITE_BUSY = 5;

/**
 * Locks a file of its own, unless another program has. The system gives the lock back with the process, however that ends.
 * Node has no file locks; those of an empty database serve as well.
 */
export function takeFileLock(path: string): DatabaseSync | undefined {
  const file = new DatabaseSync(path);
  try {
    // With its journal on disk, a killed program would leave that behind.
    file.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
    return file;
  } catch (error) {
    file.close();
    if (sqliteCode(error) === SQLITE_BUSY) return undefined;
    throw error;
  }
}
