import type { DatabaseSync } from 'node:sqlite';
import { openLoggedDatabase } from '../../../kit/files/logged-database.ts';
import type { ArchiveKeys } from '../archive-keys.ts';
import { WORDS_VERSION } from '../letters/word-filter.ts';
import { decryptMetadata, encryptMetadata } from '../sealed-record.ts';
import {
  BASE_SCHEMA,
  CHRONOLOGY_SCHEMA,
  COPIES_SCHEMA,
  COUNT_SCHEMA,
  THREAD_SCHEMA,
  USAGE_SCHEMA,
  WORDS_SCHEMA,
} from './schema.ts';
import { SchemaAddition } from './schema-addition.ts';
import { createStatements, type Statements } from './statements.ts';

/** New messages change pages all over the database. With a longer log, fewer pages are written twice. */
const LOG_PAGES = 8_000;
/** The log is cut to this size after a large deletion. */
const MAX_IDLE_LOG_BYTES = 16 * 1024 * 1024;

/** The database of one archive, with the keys that decrypt its records. All calls are synchronous. */
export class IndexDatabase {
  readonly sql: Statements;
  readonly isDateOrdered: boolean;
  readonly threads: SchemaAddition;
  /** Finds the copies of a letter in several folders. */
  readonly copies: SchemaAddition;
  /** Holds the word filters, which let a search skip letters. */
  readonly words: SchemaAddition;
  readonly #database: DatabaseSync;
  #keys: ArchiveKeys | undefined;
  #hasUsage = false;

  constructor(path: string, isDateOrdered: boolean) {
    this.isDateOrdered = isDateOrdered;
    this.#database = openLoggedDatabase(path);
    try {
      this.#database.exec(`
        PRAGMA synchronous = FULL;
        PRAGMA foreign_keys = ON;
        PRAGMA wal_autocheckpoint = ${LOG_PAGES};
        PRAGMA journal_size_limit = ${MAX_IDLE_LOG_BYTES};
      `);
      this.#database.exec(BASE_SCHEMA);
      this.#database.exec(COUNT_SCHEMA);
      if (isDateOrdered) this.#database.exec(CHRONOLOGY_SCHEMA);
      this.sql = createStatements(this.#database);
      const addition = (isMade: boolean, make: () => void) =>
        new SchemaAddition(isMade, () => this.transaction(make));
      this.threads = addition(this.#hasTable('thread_links'), () => {
        this.#addColumn('messages', 'thread_indexed');
        this.#database.exec(THREAD_SCHEMA);
      });
      this.copies = addition(this.#hasTable('messages_lasting_id'), () => {
        this.#addColumn('messages', 'lasting_id');
        this.#database.exec(COPIES_SCHEMA);
      });
      const hasWords = this.#hasTable('letter_words') && this.#wordsVersion() === WORDS_VERSION;
      this.words = addition(hasWords, () => {
        this.#database.exec(WORDS_SCHEMA);
        this.#database.exec(`PRAGMA user_version = ${WORDS_VERSION}`);
      });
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

  /** Adds the counting of stored bytes, which archives of earlier versions lack. */
  ensureUsageSchema(): void {
    if (this.#hasUsage) return;
    this.transaction(() => {
      this.#addColumn('messages', 'stored_bytes');
      this.#addColumn('garbage', 'stored_bytes');
      // The triggers of earlier versions count no bytes, or those of a shared file several times.
      if (this.#addColumn('messages', 'contents')) {
        this.#database.exec(`
          DROP TRIGGER IF EXISTS message_added_usage;
          DROP TRIGGER IF EXISTS message_removed;
        `);
      }
      this.#database.exec(USAGE_SCHEMA);
    });
    this.#hasUsage = true;
  }

  #hasTable(name: string): boolean {
    return this.#database.prepare('SELECT 1 FROM sqlite_master WHERE name = ?').get(name) !== undefined;
  }

  #wordsVersion(): unknown {
    return this.#database.prepare('PRAGMA user_version').get()?.user_version;
  }

  #addColumn(table: 'messages' | 'garbage', column: string): boolean {
    const columns = this.#database.prepare(`PRAGMA table_info(${table})`).all();
    if (columns.some(({ name }) => name === column)) return false;
    this.#database.exec(`ALTER TABLE ${table} ADD COLUMN ${column} INTEGER`);
    return true;
  }
}
