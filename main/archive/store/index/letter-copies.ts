import type { MessageSummary } from '../../../../shared/mail/message.ts';
import { accountKey, epochKeys, lastingNumber } from '../archive-keys.ts';
import type { IndexDatabase } from './index-database.ts';
import { type MessageRow, readableSummary } from './message-record.ts';

export type KnownFields = Pick<
  MessageSummary,
  'folder' | 'uidValidity' | 'emailId' | 'messageId' | 'date' | 'size' | 'subject' | 'from'
>;
type CopyRow = MessageRow & { epoch: string };

export function letterCopyOperations(index: IndexDatabase) {
  return {
    /**
     * Returns a copy of each letter from any other folder of the account, also from before a new UIDVALIDITY. Two letters in
     * one folder with the same fields are different letters, which only the server can tell apart.
     */
    findCopies(accountId: string, letters: readonly KnownFields[]): (MessageSummary | null)[] {
      const account = accountKey(index.keys, accountId);
      return letters.map((letter) => {
        const id = lastingId(letter);
        if (id === undefined) return null;
        const rows = index.sql.all`
          SELECT id, epoch, blob, data FROM messages
          WHERE lasting_id = ${lastingNumber(index.keys, account, id)}` as CopyRow[];
        const own = epochKeys(index.keys, accountId, letter.folder, letter.uidValidity).epoch;
        const [row] = rows;
        const isUnique = new Set([own, ...rows.map(({ epoch }) => epoch)]).size > rows.length;
        const copy = row && isUnique && readableSummary(index, row);
        return copy && lastingId(copy) === id ? copy : null;
      });
    },
  };
}

/**
 * Names a letter in every folder and under every UIDVALIDITY. Some servers give letters such an id. Elsewhere all these
 * fields must be the same, because some senders give several letters one Message-ID.
 */
function lastingId({ emailId, messageId, date, size, subject, from }: KnownFields): string | undefined {
  if (emailId) return emailId;
  return messageId && size > 0 ? JSON.stringify([messageId, date, size, subject, from.address]) : undefined;
}

/** The number under which `findCopies` finds a letter; null if a letter can't be found by anything but its place. */
export function lastingIdNumber(
  index: IndexDatabase,
  account: string,
  summary: MessageSummary,
): number | null {
  const id = lastingId(summary);
  return id === undefined ? null : lastingNumber(index.keys, account, id);
}
