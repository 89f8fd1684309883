import type { MessageSummary } from '../../../../shared/mail/message.ts';
import { archiveCorrupt, DAMAGED_MESSAGE_RECORD } from '../archive-error.ts';
import type { ArchivedRef } from '../archive-keys.ts';
import { dateOffset, epochName, type MessageKeys } from '../archive-keys.ts';
import type { SealedFor, StoredLetter } from '../stored-letter.ts';
import type { IndexDatabase } from './index-database.ts';

/** The encrypted contents of a message's row. */
export type MessageRecord = {
  summary: MessageSummary;
  size: number;
  blob: string;
  /** Set if the contents were written for another message. */
  sealedFor?: SealedFor | undefined;
};
export type MessageRow = { id: string; blob: string; data: Uint8Array };

export function openMessage(index: IndexDatabase, { id, blob, data }: MessageRow): MessageRecord {
  const record = index.open(id, data) as MessageRecord;
  if (record.blob !== blob || !Number.isSafeInteger(record.size) || record.size < 0) {
    throw archiveCorrupt(DAMAGED_MESSAGE_RECORD);
  }
  return record;
}

/** Returns undefined for a damaged record. */
export function readableSummary(index: IndexDatabase, row: MessageRow): MessageSummary | undefined {
  try {
    return openMessage(index, row).summary;
  } catch {
    return undefined;
  }
}

/** Returns what is needed to read the message's file. */
export function storedLetter(
  messageId: string,
  { blob, sealedFor }: Pick<MessageRecord, 'blob' | 'sealedFor'>,
): StoredLetter {
  return { messageId, blob, sealedFor: sealedFor ?? { messageId, blob } };
}

export function findStoredLetter(index: IndexDatabase, row: MessageRow): StoredLetter {
  try {
    return storedLetter(row.id, openMessage(index, row));
  } catch {
    // If only the record is damaged, the letter can usually still be read.
    return storedLetter(row.id, row);
  }
}

/** Returns the summary with the account, folder and UID under which it is stored. */
export function placedSummary(summary: MessageSummary, ref: ArchivedRef): MessageSummary {
  const { accountId, folder, uid, uidValidity } = ref;
  return { ...summary, accountId, folder, uid, uidValidity: epochName(uidValidity) };
}

/** Stores a message's place in the order by date, if the archive is ordered by date. */
export function writeChronology(
  index: IndexDatabase,
  { id, epoch, position }: Pick<MessageKeys, 'id' | 'epoch' | 'position'>,
  { date }: MessageSummary,
): void {
  if (!index.isDateOrdered) return;
  const time = dateOffset(index.keys, epoch) + (Date.parse(date) || 0);
  index.sql.run`
    INSERT INTO message_chronology (id, epoch, sort_time, position)
    VALUES (${id}, ${epoch}, ${time}, ${position})
    ON CONFLICT (id) DO UPDATE SET sort_time = excluded.sort_time`;
}
