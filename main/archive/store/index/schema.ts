/** The number of rows read in one step of a long pass. */
export const QUERY_BATCH = 128;
/** The number of messages deleted in one step. A listing requested meanwhile waits for one step only. */
export const DELETED_AT_ONCE = 512;

/**
 * Every message file is listed in exactly one of `staging` (being written), `messages` and `garbage` (to be deleted),
 * so a crash can't leave an unlisted file. The triggers ensure this.
 *
 * `messages` also has the columns `stored_bytes`, `contents`, `thread_indexed` and `lasting_id`, and `garbage` has
 * `stored_bytes`. `index-database.ts` adds them, because archives of earlier versions lack them.
 */
export const BASE_SCHEMA = `
  CREATE TABLE IF NOT EXISTS archive_key (id INTEGER PRIMARY KEY, wrapped BLOB NOT NULL);
  CREATE TABLE IF NOT EXISTS account_folders (account TEXT PRIMARY KEY, data BLOB NOT NULL);
  CREATE TABLE IF NOT EXISTS sync_checkpoints (account TEXT PRIMARY KEY, data BLOB NOT NULL);
  CREATE TABLE IF NOT EXISTS folder_state (folder TEXT PRIMARY KEY, account TEXT NOT NULL, data BLOB NOT NULL);
  CREATE INDEX IF NOT EXISTS folder_state_account ON folder_state (account);

  CREATE TABLE IF NOT EXISTS messages (
    id TEXT PRIMARY KEY,
    account TEXT NOT NULL,
    folder TEXT NOT NULL,
    epoch TEXT NOT NULL,
    position INTEGER NOT NULL,
    blob TEXT NOT NULL UNIQUE,
    data BLOB NOT NULL
  );
  CREATE UNIQUE INDEX IF NOT EXISTS messages_epoch_position ON messages (epoch, position);
  CREATE INDEX IF NOT EXISTS messages_account ON messages (account);
  CREATE INDEX IF NOT EXISTS messages_folder ON messages (folder);

  CREATE TABLE IF NOT EXISTS archive_scan_seen (
    epoch TEXT NOT NULL,
    position INTEGER NOT NULL,
    account TEXT NOT NULL,
    folder TEXT NOT NULL,
    scan TEXT NOT NULL,
    PRIMARY KEY (epoch, position)
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS archive_scan_seen_account ON archive_scan_seen (account);
  CREATE INDEX IF NOT EXISTS archive_scan_seen_folder ON archive_scan_seen (folder);

  CREATE TABLE IF NOT EXISTS staging (blob TEXT PRIMARY KEY);
  CREATE TABLE IF NOT EXISTS garbage (blob TEXT PRIMARY KEY);

  CREATE TRIGGER IF NOT EXISTS archive_scan_seen_removed AFTER DELETE ON messages BEGIN
    DELETE FROM archive_scan_seen WHERE epoch = OLD.epoch AND position = OLD.position;
  END;
`;

export const CHRONOLOGY_SCHEMA = `
  CREATE TABLE IF NOT EXISTS message_chronology (
    id TEXT PRIMARY KEY REFERENCES messages (id) ON DELETE CASCADE,
    epoch TEXT NOT NULL,
    sort_time INTEGER NOT NULL,
    position INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS message_chronology_position
    ON message_chronology (epoch, sort_time DESC, position DESC);
  CREATE INDEX IF NOT EXISTS message_chronology_uid ON message_chronology (epoch, position);
`;

/**
 * Needs the column `stored_bytes` in `messages` and `garbage`; null means not yet measured. Messages that share a file
 * have the same number in the column `contents`, and its bytes count once.
 */
export const USAGE_SCHEMA = `
  CREATE TABLE IF NOT EXISTS storage_usage (
    account TEXT PRIMARY KEY,
    owner BLOB NOT NULL,
    bytes INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS messages_unmeasured ON messages (id) WHERE stored_bytes IS NULL;
  CREATE INDEX IF NOT EXISTS messages_contents ON messages (contents) WHERE contents IS NOT NULL;

  CREATE TRIGGER IF NOT EXISTS message_added_usage AFTER INSERT ON messages
  WHEN NEW.stored_bytes IS NOT NULL AND NOT EXISTS (
    SELECT 1 FROM messages WHERE contents = NEW.contents AND account = NEW.account AND id <> NEW.id
  ) BEGIN
    UPDATE storage_usage SET bytes = bytes + NEW.stored_bytes WHERE account = NEW.account;
  END;
  CREATE TRIGGER IF NOT EXISTS sharing_message_removed AFTER DELETE ON messages
  WHEN EXISTS (SELECT 1 FROM messages WHERE contents = OLD.contents AND account = OLD.account) BEGIN
    INSERT OR IGNORE INTO garbage (blob, stored_bytes) VALUES (OLD.blob, 0);
  END;
  CREATE TRIGGER IF NOT EXISTS message_removed AFTER DELETE ON messages
  WHEN NOT EXISTS (SELECT 1 FROM messages WHERE contents = OLD.contents AND account = OLD.account) BEGIN
    INSERT OR IGNORE INTO garbage (blob, stored_bytes) VALUES (OLD.blob, OLD.stored_bytes);
    UPDATE storage_usage SET bytes = bytes - OLD.stored_bytes
      WHERE account = OLD.account AND OLD.stored_bytes IS NOT NULL;
    DELETE FROM storage_usage WHERE account = OLD.account AND bytes = 0;
  END;
`;

/**
 * Word filters: those of several letters are stored together in a pack. A letter without a pack has yet to be read. A
 * message's row is deleted with the message, and a pack with its last letter. Messages stored by an earlier version
 * of the program get a row too. Tables of another version are rebuilt.
 */
export const WORDS_SCHEMA = `
  DROP TRIGGER IF EXISTS letter_words_added;
  DROP TRIGGER IF EXISTS letter_words_removed;
  DROP TABLE IF EXISTS letter_words;
  DROP TABLE IF EXISTS word_packs;
  CREATE TABLE word_packs (id INTEGER PRIMARY KEY AUTOINCREMENT, data BLOB NOT NULL);
  CREATE TABLE letter_words (message INTEGER PRIMARY KEY, pack INTEGER);
  CREATE INDEX letter_words_pack ON letter_words (pack);
  INSERT INTO letter_words (message) SELECT rowid FROM messages;
  CREATE TRIGGER letter_words_added AFTER INSERT ON messages BEGIN
    INSERT OR REPLACE INTO letter_words (message) VALUES (NEW.rowid);
  END;
  CREATE TRIGGER letter_words_removed AFTER DELETE ON messages BEGIN
    DELETE FROM letter_words WHERE message = OLD.rowid;
  END;
  CREATE TRIGGER word_pack_left AFTER DELETE ON letter_words
  WHEN NOT EXISTS (SELECT 1 FROM letter_words WHERE pack = OLD.pack) BEGIN
    DELETE FROM word_packs WHERE id = OLD.pack;
  END;
  CREATE TRIGGER word_pack_replaced AFTER UPDATE OF pack ON letter_words
  WHEN NOT EXISTS (SELECT 1 FROM letter_words WHERE pack = OLD.pack) BEGIN
    DELETE FROM word_packs WHERE id = OLD.pack;
  END;
`;

/** Needs the column `lasting_id` in `messages`; null if a letter can't be found by anything but its place. */
export const COPIES_SCHEMA = `
  CREATE INDEX IF NOT EXISTS messages_lasting_id ON messages (lasting_id) WHERE lasting_id IS NOT NULL;
`;

/** Needs the column `thread_indexed` in `messages`: null before linking, 1 with all links, 2 with only some of them. */
export const THREAD_SCHEMA = `
  CREATE INDEX IF NOT EXISTS messages_pending_threads ON messages (account) WHERE thread_indexed IS NULL;
  CREATE INDEX IF NOT EXISTS messages_truncated_threads ON messages (account) WHERE thread_indexed = 2;
  CREATE TABLE IF NOT EXISTS thread_links (
    account TEXT NOT NULL,
    token BLOB NOT NULL,
    message TEXT NOT NULL REFERENCES messages (id) ON DELETE CASCADE,
    PRIMARY KEY (account, token, message)
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS thread_links_message ON thread_links (message);
`;
