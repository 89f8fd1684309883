import type { ListCursor, ListingError, MailListQuery } from '../../../shared/mail/listing.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import { feedScopeKey, messageKey } from '../../model/message-keys.ts';
import { sortMessageSummaries } from '../../model/message-lists.ts';
import type { MailService } from '../../workspace/mail-service.ts';
import { cursorSignature, requestMessageList } from '../feed/message-list-request.ts';

/** The address is in lower case. */
export const isFrom = ({ from }: MessageSummary, address: string) =>
  from.address.trim().toLowerCase() === address;

export async function collectSenderMessages(
  mail: MailService,
  query: MailListQuery,
  address: string,
  signal: AbortSignal,
): Promise<{ messages: MessageSummary[]; errors: ListingError[] }> {
  const found = new Map<string, MessageSummary>();
  const errors = new Map<string, ListingError>();
  const visited = new Set<string>();
  const allFolders = Boolean(query.allFolders);
  let cursor: ListCursor = {};
  while (!signal.aborted) {
    const position = cursorSignature(cursor);
    if (visited.has(position)) {
      if (errors.size > 0) break;
      throw new Error('Не удалось обойти все страницы ленты. Обновите список писем и повторите выбор.');
    }
    visited.add(position);
    const reply = await requestMessageList(
      mail,
      { ...query, cursor, preferLive: true, exactSender: address },
      signal,
    );
    for (const error of reply.errors) errors.set(JSON.stringify([error.accountId, error.message]), error);
    for (const [key, message] of found) {
      if (reply.restartedScopes.includes(feedScopeKey(message, allFolders))) found.delete(key);
    }
    for (const message of reply.messages) {
      if (isFrom(message, address)) found.set(messageKey(message), message);
    }
    if (!reply.hasMore) break;
    cursor = reply.nextCursor;
  }
  return { messages: sortMessageSummaries([...found.values()]), errors: [...errors.values()] };
}
