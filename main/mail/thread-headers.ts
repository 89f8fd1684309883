import type { MessageSummary } from '../../shared/mail/message.ts';
import type { FetchedMessage } from './imap/imap-client.ts';

/** The header fields that tie the messages of a conversation together. */
export const THREAD_HEADER_FIELDS = ['message-id', 'references', 'in-reply-to'];
const MAX_HEADER_BYTES = 32 * 1024;

type ThreadMetadata = {
  id: string | undefined;
  references: string[];
  /** What the message answers. */
  parents: string[];
  links: Set<string>;
};

/** Every "<id>" of a header value, in order. */
export function messageIds(value: unknown): string[] {
  return typeof value === 'string' ? (value.match(/<[^<>\s]{1,998}>/g) ?? []) : [];
}

export function threadMetadata(message: Pick<FetchedMessage, 'envelope' | 'headers'>): ThreadMetadata {
  const fields = headerFields(message.headers);
  const id = messageIds(message.envelope?.messageId)[0] ?? messageIds(fields.get('message-id'))[0];
  const references = messageIds(fields.get('references'));
  const parents = messageIds(fields.get('in-reply-to'));
  return { id, references, parents, links: new Set([...(id ? [id] : []), ...references, ...parents]) };
}

/** The ids that tie a stored summary to its conversation. */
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

function headerFields(section: Buffer | undefined): Map<string, string> {
  const text = section?.toString('utf8', 0, MAX_HEADER_BYTES) ?? '';
  const unfolded = text.replace(/\r?\n[ \t]/g, ' ');
  const fields = new Map<string, string>();
  for (const line of unfolded.split(/\r?\n/)) {
    const colon = line.indexOf(':');
    if (colon > 0) fields.set(line.slice(0, colon).toLowerCase(), line.slice(colon + 1));
  }
  return fields;
}
