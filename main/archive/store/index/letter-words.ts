import type { MessageSummary } from '../../../../shared/mail/message.ts';
import { ANY_WORD, addWords, type WordFilter } from '../letters/word-filter.ts';
import type { StoredLetter } from '../stored-letter.ts';
import type { IndexDatabase } from './index-database.ts';
import { findStoredLetter, type MessageRow, readableSummary } from './message-record.ts';
import { type LetterWords, readPack, writeWords } from './word-packs.ts';

/** Small enough that a listing hardly has to wait for one step. */
const MADE_UP_TOGETHER = 64;

export function letterWordOperations(index: IndexDatabase) {
  const { sql } = index;
  return {
    /** Returns some of the letters that have no word filter yet. */
    lettersWithoutWords(): StoredLetter[] {
      const rows = sql.all`
        SELECT id, blob, data FROM letter_words JOIN messages ON messages.rowid = message
        WHERE pack IS NULL LIMIT ${MADE_UP_TOGETHER}`;
      return rows.map((row) => findStoredLetter(index, row as MessageRow));
    },

    /** Stores the word filters of these letters. Letters deleted or replaced in the meantime are skipped. */
    addLetterWords(letters: readonly StoredLetter[], filters: readonly WordFilter[]): void {
      index.quickTransaction(() => {
        const found = letters.flatMap(({ messageId, blob }, position): LetterWords[] => {
          const row = sql.get`
            SELECT rowid AS message, id, blob, data FROM messages
            WHERE id = ${messageId} AND blob = ${blob}` as (MessageRow & { message: number }) | undefined;
          const filter = filters[position];
          if (!row || !filter) return [];
          const summary = readableSummary(index, row);
          // A letter with a damaged record gets a filter that matches every word, so that the others aren't held up.
          if (!summary) return [{ message: row.message, filter: ANY_WORD }];
          return [letterWords(row.message, filter, summary)];
        });
        writeWords(index, found);
      });
    },
  };
}

/** Returns a letter's complete word filter. `filter` holds the words of its text; the fields of the summary are added. */
export function letterWords(message: number, filter: WordFilter, summary: MessageSummary): LetterWords {
  addWords(filter, searchedFields(summary));
  return { message, filter };
}

/** Adds the words of a changed summary to the letter's filter. */
export function addSummaryWords(index: IndexDatabase, id: string, summary: MessageSummary): void {
  const stored = index.sql.get`
    SELECT message, pack FROM letter_words JOIN messages ON messages.rowid = message
    WHERE id = ${id} AND pack IS NOT NULL` as { message: number; pack: number } | undefined;
  const words = stored && readPack(index, stored.pack).find(({ message }) => message === stored.message);
  if (words) writeWords(index, [letterWords(words.message, words.filter, summary)]);
}

function searchedFields({ subject, from, to, preview }: MessageSummary): string {
  return [subject, ...[from, ...to].flatMap(({ name, address }) => [name, address]), preview].join(' ');
}
