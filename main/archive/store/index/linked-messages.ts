import type { MessageSummary } from '../../../../shared/mail/message.ts';
import { accountKey, epochKeys, threadToken } from '../archive-keys.ts';
import type { LinkedMessages, ThreadScope } from '../mail-archive.ts';
import type { IndexDatabase } from './index-database.ts';
import { type MessageRow, openMessage } from './message-record.ts';

const MAX_ROWS_PER_LINK = 120;

export function linkedMessageOperations(index: IndexDatabase) {
  const { sql } = index;
  /** True while some messages can't be found by all of their links. */
  const hasUnlinked = (account: string) =>
    sql.get`SELECT 1 FROM messages WHERE thread_indexed IS NULL LIMIT 1` !== undefined ||
    sql.get`SELECT 1 FROM messages WHERE account = ${account} AND thread_indexed = 2 LIMIT 1` !== undefined;

  return {
    findLinked(accountId: string, links: readonly string[], scopes: readonly ThreadScope[]): LinkedMessages {
      const account = accountKey(index.keys, accountId);
      const epochs = new Set(
        scopes.map(({ path, uidValidity }) => epochKeys(index.keys, accountId, path, uidValidity).epoch),
      );
      const found = new Map<string, MessageSummary>();
      let partial = hasUnlinked(account);
      for (const link of links) {
        const rows = sql.all`
          SELECT id, epoch, blob, data FROM thread_links JOIN messages ON messages.id = thread_links.message
          WHERE thread_links.account = ${account} AND token = ${threadToken(index.keys, account, link)}
          ORDER BY thread_links.message LIMIT ${MAX_ROWS_PER_LINK}` as (MessageRow & { epoch: string })[];
        partial ||= rows.length === MAX_ROWS_PER_LINK;
        for (const row of rows) {
          if (epochs.has(row.epoch) && !found.has(row.id)) found.set(row.id, openMessage(index, row).summary);
        }
      }
      return { messages: [...found.values()], partial };
    },
  };
}
