import type { MessageSummary } from '../../../../shared/mail/message.ts';
import { withoutAbsent } from '../../../../shared/records.ts';
import { errorCode } from '../../../../shared/user-error.ts';
import { sameJson } from '../../../kit/input/json-document.ts';
import type { ArchivedRef } from '../archive-keys.ts';
import { epochKeys, type MessageKeys, messageKeys } from '../archive-keys.ts';
import type { WordFilter } from '../letters/word-filter.ts';
import type { SeenMessage, SummaryChanges } from '../mail-archive.ts';
import type { SealedFor, StoredLetter } from '../stored-letter.ts';
import type { IndexDatabase } from './index-database.ts';
import { lastingIdNumber } from './letter-copies.ts';
import { addSummaryWords, letterWords } from './letter-words.ts';
import {
  type MessageRecord,
  type MessageRow,
  openMessage,
  placedSummary,
  writeChronology,
} from './message-record.ts';
import { QUERY_BATCH } from './schema.ts';
import { ensureUsageOwner } from './storage-usage.ts';
import { writeThreadLinks } from './thread-links.ts';
import { type LetterWords, writeWords } from './word-packs.ts';

export type StoredFile = {
  blob: string;
  size: number;
  storedBytes: number;
  /** The letter that the file is shared with. */
  same?: StoredLetter | undefined;
  /** The word filter of the text. If missing, it is added later. */
  words?: WordFilter | undefined;
};
/** Larger batches are downloads, whose thread links are stored later for thousands of letters together. */
const DOWNLOADED_TOGETHER = 12;
/** With fewer messages, the whole index fits into a few pages that are written anyway. */
const MANY_MESSAGES = 2_000;

type Reconciled = { changed: number; deleted: number; damaged: number[] };
type PlacedRow = MessageRow & Pick<MessageKeys, 'account' | 'epoch' | 'position'>;

export function messageWriteOperations(index: IndexDatabase) {
  const { sql } = index;
  const deleteMessage = (id: string) => deleteRow(index, id);

  return {
    /** Records the names of files before they are created, so that a crash leaves no unknown file. */
    stage(blobs: readonly string[]): void {
      index.transaction(() => {
        for (const blob of blobs) sql.run`INSERT INTO staging (blob) VALUES (${blob})`;
      });
    },

    /** Forgets staged files that have been deleted. */
    unstage(blobs: readonly string[]): void {
      index.transaction(() => {
        for (const blob of blobs) sql.run`DELETE FROM staging WHERE blob = ${blob}`;
      });
    },

    /** Marks staged files that couldn't be deleted as garbage. */
    discard(files: readonly Pick<StoredFile, 'blob' | 'storedBytes'>[]): void {
      index.transaction(() => {
        for (const { blob, storedBytes } of files) {
          sql.run`INSERT OR IGNORE INTO garbage (blob, stored_bytes) VALUES (${blob}, ${storedBytes})`;
          sql.run`DELETE FROM staging WHERE blob = ${blob}`;
        }
      });
    },

    /** Stores a message with its staged file. Returns true if it replaced an earlier copy. */
    addMessage(ref: ArchivedRef, summary: MessageSummary, file: StoredFile): boolean {
      // If a power failure undoes this, the file is still staged and the message is downloaded again.
      return index.quickTransaction(() => insertMessage(index, ref, summary, file).hasReplaced);
    },

    /** Stores messages written together; `summaries` is JSON. Returns true if one replaced an earlier copy. */
    addMessages(summaries: string, files: readonly StoredFile[]): boolean {
      const messages = JSON.parse(summaries) as MessageSummary[];
      return index.quickTransaction(() => {
        const linksNow = files.length < DOWNLOADED_TOGETHER || !hasMany(index);
        const words: LetterWords[] = [];
        const haveReplaced = files.map((file, position) => {
          const summary = messages[position] as MessageSummary;
          const { message, hasReplaced } = insertMessage(index, summary, summary, file, linksNow);
          if (file.words) words.push(letterWords(message, file.words, summary));
          return hasReplaced;
        });
        writeWords(index, words);
        return haveReplaced.includes(true);
      });
    },

    changeMessages(refs: readonly ArchivedRef[], changes: SummaryChanges): number {
      const places = new Map(refs.map((ref) => [messageKeys(index.keys, ref).id, ref]));
      return index.transaction(() => {
        let changed = 0;
        for (const [id, ref] of places) {
          const row = sql.get`SELECT id, account, epoch, position, blob, data FROM messages WHERE id = ${id}`;
          if (row && updateSummary(index, row as PlacedRow, ref, changes)) changed += 1;
        }
        return changed;
      });
    },

    deleteMessages(ids: readonly string[]): number {
      return index.transaction(() => ids.reduce((deleted, id) => deleted + deleteMessage(id), 0));
    },

    /** `seen` is a JSON list of `SeenMessage`. */
    reconcile(
      accountId: string,
      folder: string,
      uidValidity: string | undefined,
      firstUid: number,
      lastUid: number,
      seen: string,
    ): Reconciled {
      const { epoch, origin } = epochKeys(index.keys, accountId, folder, uidValidity);
      const seenByUid = new Map((JSON.parse(seen) as SeenMessage[]).map((message) => [message.uid, message]));
      return index.transaction(() => {
        const done: Reconciled = { changed: 0, deleted: 0, damaged: [] };
        let below = origin + lastUid + 1;
        for (;;) {
          const rows = sql.all`
            SELECT id, account, epoch, position, blob, data FROM messages
            WHERE epoch = ${epoch} AND position >= ${origin + firstUid} AND position < ${below}
            ORDER BY position DESC LIMIT ${QUERY_BATCH}` as PlacedRow[];
          for (const row of rows) {
            const uid = row.position - origin;
            const changes = seenByUid.get(uid);
            const ref = { accountId, folder, uid, uidValidity };
            below = row.position;
            try {
              if (!changes) done.deleted += deleteMessage(row.id);
              else if (updateSummary(index, row, ref, changes)) done.changed += 1;
            } catch (error) {
              if (errorCode(error) !== 'ARCHIVE_CORRUPT') throw error;
              done.deleted += deleteMessage(row.id);
              done.damaged.push(uid);
            }
          }
          if (rows.length < QUERY_BATCH) return done;
        }
      });
    },
  };
}

/** Inserts a message in the caller's transaction. Returns its row number as `message`. */
function insertMessage(
  index: IndexDatabase,
  ref: ArchivedRef,
  summary: MessageSummary,
  { blob, size, storedBytes, same }: StoredFile,
  linksNow = true,
): { message: number; hasReplaced: boolean } {
  const { sql } = index;
  const place = messageKeys(index.keys, ref);
  const { id, account, folder, epoch, position } = place;
  const stored = placedSummary(summary, ref);
  const sealedFor = same?.sealedFor;
  const record: MessageRecord = { summary: stored, size, blob, sealedFor };
  const data = index.seal(id, record);
  // Delete before inserting: `REPLACE` would not fire the triggers. The deletion may also delete the account's usage
  // row, which is then added again.
  const replaced = deleteRow(index, id);
  ensureUsageOwner(index, account, ref.accountId);
  const contents = sealedFor ? contentsNumber(sealedFor) : null;
  if (same) sql.run`UPDATE messages SET contents = ${contents} WHERE blob = ${same.blob}`;
  const { lastInsertRowid } = sql.run`
    INSERT INTO messages
      (id, account, folder, epoch, position, blob, data, stored_bytes, contents, lasting_id)
    VALUES
      (${id}, ${account}, ${folder}, ${epoch}, ${position}, ${blob}, ${data}, ${storedBytes}, ${contents},
      ${lastingIdNumber(index, account, stored)})`;
  writeChronology(index, place, stored);
  if (linksNow) writeThreadLinks(index, account, id, stored);
  sql.run`DELETE FROM staging WHERE blob = ${blob}`;
  return { message: Number(lastInsertRowid), hasReplaced: replaced > 0 };
}

/** Returns a number that all messages with the same file have, so that its bytes are counted once. */
function contentsNumber({ blob }: SealedFor): number {
  return Number.parseInt(blob.slice(-12), 16);
}

function hasMany({ sql }: IndexDatabase): boolean {
  const newest = sql.get`SELECT rowid AS number FROM messages ORDER BY rowid DESC LIMIT 1`;
  return Number(newest?.number ?? 0) > MANY_MESSAGES;
}

function deleteRow({ sql }: IndexDatabase, id: string): number {
  return Number(sql.run`DELETE FROM messages WHERE id = ${id}`.changes);
}

/** Returns false if the stored summary is already the same. */
function updateSummary(
  index: IndexDatabase,
  row: PlacedRow,
  ref: ArchivedRef,
  changes: SummaryChanges,
): boolean {
  const hasChanges = Object.keys(changes).some((field) => field !== 'uid');
  if (!hasChanges) return false;
  const record = openMessage(index, row);
  const summary = placedSummary({ ...record.summary, ...withoutAbsent(changes) }, ref);
  if (sameJson(summary, record.summary)) return false;
  const data = index.seal(row.id, { ...record, summary });
  index.sql.run`UPDATE messages SET data = ${data} WHERE id = ${row.id}`;
  const differs = (field: keyof MessageSummary) => !sameJson(summary[field], record.summary[field]);
  if (differs('date')) writeChronology(index, row, summary);
  if (differs('subject') || differs('from') || differs('to') || differs('preview')) {
    addSummaryWords(index, row.id, summary);
  }
  if (differs('messageId') || differs('references') || differs('inReplyTo')) {
    writeThreadLinks(index, row.account, row.id, summary);
  }
  return true;
}
