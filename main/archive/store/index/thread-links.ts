import type { MessageSummary } from '../../../../shared/mail/message.ts';
import { summaryThreadLinks } from '../../../mail/thread-headers.ts';
import { threadToken } from '../archive-keys.ts';
import type { IndexDatabase } from './index-database.ts';
import { type MessageRow, openMessage } from './message-record.ts';
import { QUERY_BATCH } from './schema.ts';

/** The links of one message that are stored: the first ones name it and its parent, the last ones its nearest kin. */
export const MAX_INDEXED_THREAD_LINKS = 40;
const FIRST_LINKS = 5;

export function threadLinkOperations(index: IndexDatabase) {
  return {
    /** Links messages that were stored without links, some at a time. False when none is left. */
    linkMessages(): boolean {
      const rows = index.sql.all`
        SELECT id, account, blob, data FROM messages
        WHERE thread_indexed IS NULL ORDER BY id LIMIT ${QUERY_BATCH}` as (MessageRow & {
        account: string;
      })[];
      if (rows.length === 0) return false;
      index.transaction(() => {
        for (const row of rows) writeThreadLinks(index, row.account, row.id, openMessage(index, row).summary);
      });
      return true;
    },
  };
}

/** Stores which conversations a message belongs to, in the transaction of its caller. */
export function writeThreadLinks(
  index: IndexDatabase,
  account: string,
  message: string,
  summary: MessageSummary,
): void {
  const { sql } = index;
  const { links } = summaryThreadLinks(summary);
  const isTruncated = links.length > MAX_INDEXED_THREAD_LINKS;
  const kept = isTruncated
    ? [...links.slice(0, FIRST_LINKS), ...links.slice(FIRST_LINKS - MAX_INDEXED_THREAD_LINKS)]
    : links;
  sql.run`DELETE FROM thread_links WHERE message = ${message}`;
  for (const link of kept) {
    const token = threadToken(index.keys, account, link);
    sql.run`INSERT INTO thread_links (account, token, message) VALUES (${account}, ${token}, ${message})`;
  }
  sql.run`UPDATE messages SET thread_indexed = ${isTruncated ? 2 : 1} WHERE id = ${message}`;
}
