import type { MessageSummary } from '../../../../shared/mail/message.ts';
import type { MessagePlace } from '../archive-keys.ts';
import type { StoredLetter } from '../letters/letter-reading.ts';
import { ANY_WORD, addWords, mayHave, type WordFilter } from '../letters/word-filter.ts';
import { openBytes, sealBytes } from '../sealed-record.ts';
import type { IndexDatabase } from './index-database.ts';
import { type MessageRow, openMessage } from './message-record.ts';

/** So few that whoever lists mail meanwhile hardly waits. */
const MADE_UP_TOGETHER = 64;

type Place = Pick<MessagePlace, 'epoch' | 'position'>;
type PlacedRow = MessageRow & Place & { message: number };

export function letterWordOperations(index: IndexDatabase) {
  const { sql } = index;
  return {
    /** Some of the letters that no search can rule out yet. */
    lettersWithoutWords(): StoredLetter[] {
      if (!index.words.ensure()) return [];
      const rows = sql.all`
        SELECT id, blob FROM letter_words JOIN messages ON messages.rowid = message
        WHERE letter_words.data IS NULL LIMIT ${MADE_UP_TOGETHER}`;
      return rows.map(({ id, blob }) => ({ messageId: id as string, blob: blob as string }));
    },

    /** Adds what the texts of these letters have. One that was deleted or replaced meanwhile is left alone. */
    addLetterWords(letters: readonly StoredLetter[], filters: readonly WordFilter[]): void {
      index.quickTransaction(() => {
        for (const [position, { messageId, blob }] of letters.entries()) {
          const row = sql.get`
            SELECT rowid AS message, id, epoch, position, blob, data FROM messages
            WHERE id = ${messageId} AND blob = ${blob}` as PlacedRow | undefined;
          const filter = filters[position];
          if (!row || !filter) continue;
          const summary = readableSummary(index, row);
          // One damaged record must not keep all the others waiting.
          if (summary) writeWords(index, row.message, row, filter, summary);
          else sealWords(index, row.message, row, ANY_WORD);
        }
      });
    },
  };
}

/** Stores what can be found of a letter, in the transaction of its caller. `filter` has the words of its text. */
export function writeWords(
  index: IndexDatabase,
  message: number | bigint,
  place: Place,
  filter: WordFilter,
  summary: MessageSummary,
): void {
  addWords(filter, searchedFields(summary));
  sealWords(index, message, place, filter);
}

function sealWords(index: IndexDatabase, message: number | bigint, place: Place, filter: WordFilter): void {
  const data = sealBytes(index.keys.metadata, identity(place), filter);
  index.sql.run`UPDATE letter_words SET data = ${data} WHERE message = ${message}`;
}

function readableSummary(index: IndexDatabase, row: MessageRow): MessageSummary | undefined {
  try {
    return openMessage(index, row).summary;
  } catch {
    return undefined;
  }
}

/** Lets a changed summary be found by its new words. */
export function addSummaryWords(
  index: IndexDatabase,
  row: MessageRow & Place,
  summary: MessageSummary,
): void {
  if (!index.words.isMade) return;
  const { sql } = index;
  const stored = sql.get`
    SELECT message, letter_words.data FROM letter_words JOIN messages ON messages.rowid = message
    WHERE id = ${row.id} AND letter_words.data IS NOT NULL` as
    | { message: number; data: Uint8Array }
    | undefined;
  if (!stored) return;
  const filter = openWords(index, row, stored.data);
  if (filter) writeWords(index, stored.message, row, filter, summary);
}

/** Whether a letter has to be looked at. `sealed` is null while nothing is known of it. */
export function mayHaveWords(
  index: IndexDatabase,
  place: Place,
  sealed: Uint8Array | null,
  pieces: readonly number[],
): boolean {
  const filter = sealed && openWords(index, place, sealed);
  return !filter || mayHave(filter, pieces);
}

/** Damage must not hide a letter. */
function openWords(index: IndexDatabase, place: Place, sealed: Uint8Array): WordFilter | undefined {
  try {
    return openBytes(index.keys.metadata, identity(place), sealed);
  } catch {
    return undefined;
  }
}

const identity = ({ epoch, position }: Place) => `velmora-mail/archive/words/v1${epoch}${position}`;

function searchedFields({ subject, from, to, preview }: MessageSummary): string {
  return [subject, ...[from, ...to].flatMap(({ name, address }) => [name, address]), preview].join(' ');
}
