import type { MessageSummary } from './message.ts';

/** Returns every "<id>" of a header value, in order. */
export function messageIds(value: unknown): string[] {
  return typeof value === 'string' ? (value.match(/<[^<>\s]{1,998}>/g) ?? []) : [];
}

/** Returns the ids that link a message to its conversation. */
export function summaryThreadLinks({
  messageId,
  inReplyTo,
  references = [],
}: Pick<MessageSummary, 'messageId' | 'inReplyTo' | 'references'>): {
  id: string | undefined;
  links: string[];
} {
  const id = messageIds(messageId)[0];
  const linked = [inReplyTo, ...references].flatMap(messageIds);
  return { id, links: [...new Set([...(id ? [id] : []), ...linked])] };
}
