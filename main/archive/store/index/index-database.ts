import type { DatabaseSync } from 'node:sqlite';
import { openLoggedDatabase } from '../../../kit/files/logged-database.ts';
import type { ArchiveKeys } from '../archive-keys.ts';
import { WORDS_VERSION } from '../letters/word-filter.ts';
import { decryptMetadata, encryptMetadata } from '../sealed-record.ts';
import {
  BASE_SCHEMA,
  CHRONOLOGY_SCHEMA,
  COPIES_SCHEMA,
  THREAD_SCHEMA,
  USAGE_SCHEMA,
  WORDS_SCHEMA,
} from './schema.ts';
import { createStatements, type Statements } from './statements.ts';

/** New messages change pages all over the database. With a longer log, fewer pages are written twice. */
const LOG_PAGES = 8_000;
/** The log is cut to this size after a large deletion. */
const MAX_IDLE_LOG_BYTES = 16 * 1024 * 1024;

/** The database of one archive, with the keys that decrypt its records. All calls are synchronous. */
export class IndexDatabase {
  readonly sql: Statements;
  readonly isDateOrdered: boolean;
  readonly #database: DatabaseSync;
  #keys: ArchiveKeys | undefined;

  constructor(path: string, isDateOrdered: boolean) {
    this.isDateOrdered = isDateOrdered;
    this.#database = openLoggedDatabase(path);
    try {
      // SQLite notes how to undo each statement. Without `temp_store`, most transactions do so in a new temporary file,
      // which slows the download down and adds 8 % to what it writes to the disk.
      this.#database.exec(`
        PRAGMA temp_store = MEMORY;
        PRAGMA synchronous = FULL;
        PRAGMA foreign_keys = ON;
        PRAGMA wal_autocheckpoint = ${LOG_PAGES};
        PRAGMA journal_size_limit = ${MAX_IDLE_LOG_BYTES};
      `);
      this.#addTables();
      this.sql = createStatements(this.#database);
    } catch (error) {
      this.#database.close();
      throw error;
    }
  }

  get keys(): ArchiveKeys {
    if (!this.#keys) throw new Error('The archive has no keys yet');
    return this.#keys;
  }

  unlock(keys: ArchiveKeys): void {
    this.#keys = keys;
  }

  close(): void {
    this.#keys = undefined;
    this.#database.close();
  }

  seal(identity: string, value: unknown): Uint8Array {
    return encryptMetadata(this.keys.metadata, identity, value);
  }

  open(identity: string, sealed: Uint8Array): unknown {
    return decryptMetadata(this.keys.metadata, identity, sealed);
  }

  /** Runs `work` in a transaction: all of its changes are stored, or none. */
  transaction<Result>(work: () => Result): Result {
    this.#database.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      this.#database.exec('COMMIT');
      return result;
    } catch (error) {
      // When the disk is full, SQLite has already rolled back.
      if (this.#database.isTransaction) this.#database.exec('ROLLBACK');
      throw error;
    }
  }

  /** Runs a transaction without waiting for the disk. A power failure may undo the latest of these transactions. */
  quickTransaction<Result>(work: () => Result): Result {
    this.#database.exec('PRAGMA synchronous = NORMAL');
    try {
      return this.transaction(work);
    } finally {
      this.#database.exec('PRAGMA synchronous = FULL');
    }
  }

  /** Adds all tables that are missing, also to archives of earlier versions. Writes nothing if there are none. */
  #addTables(): void {
    const database = this.#database;
    database.exec('BEGIN');
    database.exec(BASE_SCHEMA);
    if (this.isDateOrdered) database.exec(CHRONOLOGY_SCHEMA);
    for (const column of ['stored_bytes', 'thread_indexed', 'lasting_id'])
      this.#addColumn('messages', column);
    this.#addColumn('garbage', 'stored_bytes');
    // The triggers of earlier versions count no bytes, or those of a shared file several times.
    if (this.#addColumn('messages', 'contents')) {
      database.exec('DROP TRIGGER IF EXISTS message_added_usage; DROP TRIGGER IF EXISTS message_removed;');
    }
    database.exec(USAGE_SCHEMA + THREAD_SCHEMA + COPIES_SCHEMA);
    if (database.prepare('PRAGMA user_version').get()?.user_version !== WORDS_VERSION) {
      database.exec(`${WORDS_SCHEMA} PRAGMA user_version = ${WORDS_VERSION};`);
    }
    database.exec('COMMIT');
  }

  #addColumn(table: 'messages' | 'garbage', column: string): boolean {
    const columns = this.#database.prepare(`PRAGMA table_info(${table})`).all();
    if (columns.some(({ name }) => name === column)) return false;
    this.#database.exec(`ALTER TABLE ${table} ADD COLUMN ${column} INTEGER`);
    return true;
  }
}
