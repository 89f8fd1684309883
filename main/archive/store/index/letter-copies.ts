import type { MessageSummary } from '../../../../shared/mail/message.ts';
import { accountKey, lastingNumber } from '../archive-keys.ts';
import type { IndexDatabase } from './index-database.ts';
import { type MessageRow, openMessage } from './message-record.ts';

export function letterCopyOperations(index: IndexDatabase) {
  return {
    /** Returns the copies of a letter in all folders of the account. Needs a server that gives letters lasting ids. */
    findCopies(accountId: string, emailId: string): MessageSummary[] {
      if (!index.copies.ensure()) return [];
      const number = lastingNumber(index.keys, accountKey(index.keys, accountId), emailId);
      const rows = index.sql.all`SELECT id, blob, data FROM messages WHERE lasting_id = ${number}`;
      return rows
        .map((row) => openMessage(index, row as MessageRow).summary)
        .filter((summary) => summary.accountId === accountId && summary.emailId === emailId);
    },
  };
}

/** Stores a message's lasting id, in the caller's transaction. */
export function writeLastingId(
  index: IndexDatabase,
  account: string,
  message: string,
  { emailId }: MessageSummary,
): void {
  if (!emailId || !index.copies.isMade) return;
  const number = lastingNumber(index.keys, account, emailId);
  index.sql.run`UPDATE messages SET lasting_id = ${number} WHERE id = ${message}`;
}
