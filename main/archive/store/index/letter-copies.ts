import type { MessageSummary } from '../../../../shared/mail/message.ts';
import { accountKey, lastingNumber } from '../archive-keys.ts';
import type { IndexDatabase } from './index-database.ts';
import { type MessageRow, openMessage } from './message-record.ts';

export function letterCopyOperations(index: IndexDatabase) {
  return {
    /** Returns the copies of a letter in all folders of the account, also under former UIDVALIDITYs. */
    findCopies(accountId: string, letter: Lasting): MessageSummary[] {
      const id = lastingId(letter);
      if (!id || !index.copies.ensure()) return [];
      const number = lastingNumber(index.keys, accountKey(index.keys, accountId), id);
      const rows = index.sql.all`SELECT id, blob, data FROM messages WHERE lasting_id = ${number}`;
      return rows
        .map((row) => openMessage(index, row as MessageRow).summary)
        .filter((summary) => summary.accountId === accountId && lastingId(summary) === id);
    },
  };
}

export type Lasting = Pick<MessageSummary, 'messageId' | 'date' | 'size' | 'emailId'>;

/** Stays the same in every folder and under every UIDVALIDITY. Some servers give letters such an id themselves. */
const lastingId = ({ emailId, messageId, date, size }: Lasting) =>
  emailId || (messageId && size > 0 && JSON.stringify([messageId, date, size])) || undefined;

/** Stores a message's lasting id, in the caller's transaction. */
export function writeLastingId(
  index: IndexDatabase,
  account: string,
  message: string,
  summary: MessageSummary,
): void {
  const id = lastingId(summary);
  if (!id || !index.copies.isMade) return;
  const number = lastingNumber(index.keys, account, id);
  index.sql.run`UPDATE messages SET lasting_id = ${number} WHERE id = ${message}`;
}
