import type { MessageSummary } from '../../shared/mail/message.ts';
import { oneLine } from '../../shared/text.ts';
import type { BodyStructure, FetchedMessage } from './imap/imap-client.ts';
import { addresses } from './imap/imap-values.ts';
import { threadMetadata } from './thread-headers.ts';

/** What a server must be asked for to make a full summary. */
export const SUMMARY_ITEMS = {
  uid: true,
  envelope: true,
  flags: true,
  bodyStructure: true,
  size: true,
  internalDate: true,
} as const;

export function serializeMessage(
  account: { id: string },
  folder: string,
  row: FetchedMessage,
  uidValidity: string,
): MessageSummary {
  const { uid, envelope = {}, flags, bodyStructure, internalDate, size = 0 } = row;
  const [from = { name: '', address: '' }] = addresses(envelope.from);
  return {
    id: listedMessageId(account.id, folder, uid),
    uid,
    accountId: account.id,
    folder,
    ...(uidValidity !== '' && { uidValidity }),
    from,
    to: addresses(envelope.to),
    cc: addresses(envelope.cc),
    subject: oneLine(envelope.subject ?? '').slice(0, 2_000) || '(Без темы)',
    date: isoDate(envelope.date ?? internalDate ?? new Date()),
    messageId: envelope.messageId ?? '',
    preview: '',
    read: flags?.has('\\Seen') ?? false,
    starred: flags?.has('\\Flagged') ?? false,
    hasAttachments: hasAttachments(bodyStructure),
    size,
  };
}

/** The id of a listed message. Three fields joined by colons, so that no colon of a path may stay. */
export function listedMessageId(accountId: string, folder: string, uid: number): string {
  // A lone surrogate of a damaged folder name can't be encoded and would fail the whole listing.
  return `${accountId}:${encodeURIComponent(folder.toWellFormed())}:${uid}`;
}

/** The summary with the ids that tie it to its conversation, read from the fetched header fields. */
export function withThreadIds(summary: MessageSummary, row: FetchedMessage): MessageSummary {
  const { id, references, parents } = threadMetadata(row);
  return {
    ...summary,
    ...(id && { messageId: id }),
    ...(references.length > 0 && { references }),
    ...(parents.length > 0 && { inReplyTo: parents.join(' ') }),
  };
}

/** Agrees with what the MIME parser will list as an attachment when the message is read. */
export function hasAttachments(part: BodyStructure | undefined): boolean {
  if (!part) return false;
  const type = part.type?.toLowerCase() ?? '';
  const disposition = part.disposition?.toLowerCase();
  if (disposition && disposition !== 'inline') return true;
  if (part.dispositionParameters?.filename || part.parameters?.name) return true;
  const isBody =
    /^($|multipart\/|text\/plain$|text\/html$|message\/delivery-status$)/.test(type) ||
    (type === 'message/rfc822' && disposition === 'inline');
  return !isBody || (part.childNodes ?? []).some(hasAttachments);
}

function isoDate(value: Date | string): string {
  const date = new Date(value);
  return (Number.isNaN(date.getTime()) ? new Date(0) : date).toISOString();
}
