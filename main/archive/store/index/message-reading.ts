import { existsSync } from 'node:fs';
import type { MessageSummary } from '../../../../shared/mail/message.ts';
import type { ArchivedRef } from '../archive-keys.ts';
import { accountKey, dateOffset, epochKeys, requireUid } from '../archive-keys.ts';
import { queryPieces } from '../letters/word-filter.ts';
import { messageFilePath } from '../message-files.ts';
import type { StoredLetter } from '../stored-letter.ts';
import type { IndexDatabase } from './index-database.ts';
import { findStoredLetter, type MessageRecord, type MessageRow, openMessage } from './message-record.ts';
import { createWordSearch } from './word-packs.ts';

/** The message after which a listing continues. Only an archive ordered by date needs `time`. */
export type ListPlace = { uid: number; time?: number | undefined };
export type ListStep = {
  /** The summaries as a JSON list. */
  messages: string;
  /** Where the next step begins; null at the end of the folder. */
  next: ListPlace | null;
};
type RowPlace = { position: number; sort_time?: number };
type ListRow = MessageRow & RowPlace;
type PackedRow = RowPlace & { message: number; pack: number | null };
/** `last`: the last row examined; undefined at the end of the folder. */
type ListedRows = { rows: ListRow[]; last: RowPlace | undefined };

const ABOVE_ALL_UIDS = 2 ** 32;
/** The most letters that one step of a search examines. */
const RULED_OUT_TOGETHER = 4_000;

export function messageReadingOperations(index: IndexDatabase) {
  const { sql } = index;
  const searchWords = createWordSearch(index);
  /** Searches by position: neighbours in a folder share pages, while ids are spread over the whole database. */
  const findRow = ({ accountId, folder, uidValidity, uid }: ArchivedRef) => {
    const { epoch, origin } = epochKeys(index.keys, accountId, folder, uidValidity);
    return sql.get`
      SELECT id, blob, data FROM messages
      WHERE epoch = ${epoch} AND position = ${origin + requireUid(uid)}` as MessageRow | undefined;
  };

  /** Returns the time to continue from. If it is unknown, the listing starts at the newest message. */
  const sortTime = (epoch: string, position: number, { time }: ListPlace): number => {
    if (time !== undefined) return dateOffset(index.keys, epoch) + time;
    const row = sql.get`
      SELECT sort_time FROM message_chronology WHERE epoch = ${epoch} AND position = ${position}`;
    return row ? (row.sort_time as number) : Number.MAX_SAFE_INTEGER;
  };

  const rowsBefore = (
    epoch: string,
    position: number,
    place: ListPlace | null,
    count: number,
  ): ListedRows => {
    const rows = allRowsBefore(epoch, position, place, count) as ListRow[];
    return { rows, last: rows.length === count ? rows.at(-1) : undefined };
  };

  const allRowsBefore = (epoch: string, position: number, place: ListPlace | null, count: number) => {
    if (!index.isDateOrdered) {
      return sql.all`
        SELECT id, blob, data, position FROM messages
        WHERE epoch = ${epoch} AND position < ${position} ORDER BY position DESC LIMIT ${count}`;
    }
    const time = place ? sortTime(epoch, position, place) : Number.MAX_SAFE_INTEGER;
    return sql.all`
      SELECT id, blob, data, listed.position, sort_time
      FROM message_chronology AS listed JOIN messages USING (id)
      WHERE listed.epoch = ${epoch} AND (sort_time, listed.position) < (${time}, ${position})
      ORDER BY sort_time DESC, listed.position DESC LIMIT ${count}`;
  };

  /** Returns the next rows of a search, skipping letters whose filters rule out the query. */
  const possibleRowsBefore = (
    epoch: string,
    before: number,
    place: ListPlace | null,
    count: number,
    pieces: readonly number[],
  ): ListedRows => {
    const mayHaveWords = searchWords(pieces);
    const rows: ListRow[] = [];
    let looked = 0;
    let last: RowPlace | undefined;
    for (const { message, pack, ...at } of wordsBefore(epoch, before, place) as Iterable<PackedRow>) {
      looked += 1;
      last = at;
      if (!mayHaveWords(message, pack)) continue;
      const row = sql.get`
        SELECT id, blob, data FROM messages WHERE epoch = ${epoch} AND position = ${at.position}`;
      rows.push({ ...(row as MessageRow), ...at });
      if (rows.length === count) return { rows, last };
    }
    return { rows, last: looked === RULED_OUT_TOGETHER ? last : undefined };
  };

  const wordsBefore = (epoch: string, position: number, place: ListPlace | null) => {
    if (!index.isDateOrdered) {
      return sql.iterate`
        SELECT position, messages.rowid AS message, pack
        FROM messages LEFT JOIN letter_words ON message = messages.rowid
        WHERE epoch = ${epoch} AND position < ${position} ORDER BY position DESC LIMIT ${RULED_OUT_TOGETHER}`;
    }
    const time = place ? sortTime(epoch, position, place) : Number.MAX_SAFE_INTEGER;
    return sql.iterate`
      SELECT listed.position, sort_time, messages.rowid AS message, pack
      FROM message_chronology AS listed JOIN messages USING (id)
      LEFT JOIN letter_words ON message = messages.rowid
      WHERE listed.epoch = ${epoch} AND (sort_time, listed.position) < (${time}, ${position})
      ORDER BY sort_time DESC, listed.position DESC LIMIT ${RULED_OUT_TOGETHER}`;
  };

  return {
    /** Returns for each message whether it is stored and its file exists. */
    areStored(directory: string, refs: readonly ArchivedRef[]): boolean[] {
      return refs.map((ref) => {
        const row = findRow(ref);
        return row !== undefined && existsSync(messageFilePath(directory, row.blob, '.enc'));
      });
    },

    findMessage(ref: ArchivedRef): MessageRecord | null {
      const row = findRow(ref);
      return row ? openMessage(index, row) : null;
    },

    /** Returns what is needed to read the files of these messages; null for a message that isn't stored. */
    findLetters(refs: readonly ArchivedRef[]): (StoredLetter | null)[] {
      return refs.map((ref) => {
        const row = findRow(ref);
        return row ? findStoredLetter(index, row) : null;
      });
    },

    count(accountId: string): number {
      const account = accountKey(index.keys, accountId);
      return sql.get`SELECT COUNT(*) AS count FROM messages WHERE account = ${account}`?.count as number;
    },

    /** Returns up to `count` messages of a folder, newest first. With a query, only those that may contain its words. */
    listBefore(
      accountId: string,
      path: string,
      uidValidity: string | undefined,
      place: ListPlace | null,
      count: number,
      query = '',
    ): ListStep {
      const { epoch, origin } = epochKeys(index.keys, accountId, path, uidValidity);
      const position = origin + (place?.uid ?? ABOVE_ALL_UIDS);
      const pieces = queryPieces(query);
      const listed =
        pieces.length > 0
          ? possibleRowsBefore(epoch, position, place, count, pieces)
          : rowsBefore(epoch, position, place, count);
      let last = listed.last;
      const messages: MessageSummary[] = [];
      for (const row of listed.rows) {
        try {
          messages.push(openMessage(index, row).summary);
        } catch (error) {
          // A damaged message fails the listing only if it is the first; otherwise the page ends before it.
          if (messages.length === 0) throw error;
          last = listed.rows[messages.length - 1];
          break;
        }
      }
      const step = { messages: JSON.stringify(messages), next: null };
      if (!last) return step;
      const time = last.sort_time === undefined ? undefined : last.sort_time - dateOffset(index.keys, epoch);
      return { ...step, next: { uid: last.position - origin, time } };
    },
  };
}
