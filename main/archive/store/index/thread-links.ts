import type { MessageSummary } from '../../../../shared/mail/message.ts';
import { summaryThreadLinks } from '../../../../shared/mail/thread-links.ts';
import { errorCode } from '../../../../shared/user-error.ts';
import { threadToken } from '../archive-keys.ts';
import type { IndexDatabase } from './index-database.ts';
import { type MessageRow, openMessage } from './message-record.ts';

/** The most links stored for a message: first its own and its parent's, last its closest ancestors'. */
export const MAX_INDEXED_THREAD_LINKS = 40;
const FIRST_LINKS = 5;
/**
 * The links of one message are spread over the whole table. In a large archive each would cost a page write of its
 * own, twice. In a batch of this size, several links share a page.
 */
const LINKED_TOGETHER = 10_000;
/** A listing requested in the meantime waits for one step of this size. */
const READ_TOGETHER = 1_000;

type Linked = { account: string; message: string; tokens: Uint8Array[]; isTruncated: boolean };

export function threadLinkOperations(index: IndexDatabase) {
  const { sql } = index;
  /** Links that have been read but not stored yet. */
  let waiting: Linked[] = [];

  return {
    /** Links some unlinked messages: reads them in several steps, stores them together. False when none is left. */
    linkMessages(): boolean {
      const room = Math.min(READ_TOGETHER, LINKED_TOGETHER - waiting.length);
      const rows = sql.all`
        SELECT id, account, blob, data FROM messages
        WHERE thread_indexed IS NULL LIMIT ${room} OFFSET ${waiting.length}` as (MessageRow & {
        account: string;
      })[];
      waiting.push(...rows.map((row) => readableLinks(index, row)));
      if (rows.length > 0) return true;
      const linked = waiting;
      waiting = [];
      index.quickTransaction(() => {
        // Some messages may have been deleted or linked in the meantime.
        const isUnlinked = ({ message }: Linked) =>
          sql.get`SELECT 1 FROM messages WHERE id = ${message} AND thread_indexed IS NULL` !== undefined;
        storeLinks(index, linked.filter(isUnlinked));
      });
      return linked.length > 0;
    },
  };
}

function readableLinks(index: IndexDatabase, row: MessageRow & { account: string }): Linked {
  const { account, id: message } = row;
  try {
    return linksOf(index, account, message, openMessage(index, row).summary);
  } catch (error) {
    if (errorCode(error) !== 'ARCHIVE_CORRUPT') throw error;
    // A damaged message gets no links, so that the others can be linked.
    return { account, message, tokens: [], isTruncated: true };
  }
}

/** Stores the links between a message and its conversations, in the caller's transaction. */
export function writeThreadLinks(
  index: IndexDatabase,
  account: string,
  message: string,
  summary: MessageSummary,
): void {
  storeLinks(index, [linksOf(index, account, message, summary)]);
}

function linksOf(index: IndexDatabase, account: string, message: string, summary: MessageSummary): Linked {
  const { links } = summaryThreadLinks(summary);
  const isTruncated = links.length > MAX_INDEXED_THREAD_LINKS;
  const kept = isTruncated
    ? [...links.slice(0, FIRST_LINKS), ...links.slice(FIRST_LINKS - MAX_INDEXED_THREAD_LINKS)]
    : links;
  return {
    account,
    message,
    tokens: kept.map((link) => threadToken(index.keys, account, link)),
    isTruncated,
  };
}

function storeLinks({ sql }: IndexDatabase, linked: readonly Linked[]): void {
  for (const { message, isTruncated } of linked) {
    sql.run`DELETE FROM thread_links WHERE message = ${message}`;
    sql.run`UPDATE messages SET thread_indexed = ${isTruncated ? 2 : 1} WHERE id = ${message}`;
  }
  const rows = linked.flatMap(({ tokens, ...place }) => tokens.map((token) => ({ ...place, token })));
  // Inserting in the table's order loads each of its pages only once.
  rows.sort((one, other) => Buffer.compare(one.token, other.token));
  for (const { account, token, message } of rows) {
    sql.run`INSERT INTO thread_links (account, token, message) VALUES (${account}, ${token}, ${message})`;
  }
}
