import type { MessageSummary } from '../../../shared/mail/message.ts';
import { messageIds } from '../../../shared/mail/thread-links.ts';
import { MAX_SUBJECT } from '../access/mail-limits.ts';
import type { BodyStructure, FetchedMessage } from '../imap/imap-client.ts';
import {
  fieldAddresses,
  fieldDate,
  fieldText,
  fieldValue,
  type LetterHeader,
  readHeader,
  senderOf,
} from '../letter/letter-header.ts';
import { listedMessageId } from './listed-message-id.ts';
import { previewPart } from './mail-preview.ts';

/** Enough for some hundred recipients. The open letter shows all of them. */
const MAX_LISTED_RECIPIENTS = 4 * 1024;

/** Computers whose clock was never set use 1970 or 1980. */
const FIRST_MAIL = Date.UTC(1981, 0);
const DAY = 24 * 60 * 60 * 1_000;

/**
 * The data needed for a full summary. The server's ENVELOPE isn't used: it contains invented addresses after errors,
 * loses unencoded text and grows with the list of recipients.
 */
export const SUMMARY_ITEMS = {
  flags: true,
  bodyStructure: true,
  size: true,
  internalDate: true,
  headers: {
    fields: ['from', 'subject', 'date', 'message-id', 'references', 'in-reply-to', 'to', 'cc'],
    // Enough for over a thousand recipients.
    maxLength: 64 * 1024,
  },
} as const;

export function serializeMessage(
  account: { id: string },
  folder: string,
  row: FetchedMessage,
  uidValidity: string,
): MessageSummary {
  const { uid, flags, bodyStructure, internalDate, size = 0 } = row;
  const header = readHeader(row.headers, previewPart(bodyStructure)?.charset);
  return {
    id: listedMessageId(account.id, folder, uid),
    uid,
    accountId: account.id,
    folder,
    ...(uidValidity !== '' && { uidValidity }),
    ...headerSummary(header, MAX_LISTED_RECIPIENTS),
    date: writtenAt(fieldDate(header), internalDate).toISOString(),
    preview: '',
    read: flags?.has('\\Seen') ?? false,
    starred: flags?.has('\\Flagged') ?? false,
    hasAttachments: hasAttachments(bodyStructure),
    size: Number.isSafeInteger(size) ? size : 0,
  };
}

/** The summary's header fields. The recipients are cut at this length of text. */
export function headerSummary(header: LetterHeader, maxRecipientsLength: number) {
  const recipients = (name: string) => fieldAddresses(header, name, maxRecipientsLength);
  // If a field occurs twice, the later one is used.
  const ids = (name: string) => messageIds(header.get(name)?.at(-1));
  const references = ids('references');
  const parents = ids('in-reply-to');
  return {
    from: senderOf(header),
    to: recipients('to'),
    cc: recipients('cc'),
    subject: fieldText(header, 'subject').slice(0, MAX_SUBJECT) || '(Без темы)',
    messageId: ids('message-id')[0] ?? fieldValue(header, 'message-id').slice(0, 1_000),
    ...(references.length > 0 && { references }),
    ...(parents.length > 0 && { inReplyTo: parents.join(' ') }),
  };
}

/** Must match the attachments that the MIME parser lists when the message is opened. */
export function hasAttachments(part: BodyStructure | undefined): boolean {
  if (!part) return false;
  const type = part.type?.toLowerCase() ?? '';
  const disposition = part.disposition?.toLowerCase();
  if (disposition && disposition !== 'inline') return true;
  if (part.dispositionParameters?.filename || part.parameters?.name) return true;
  const isBody =
    /^($|multipart\/|text\/plain$|text\/html$|text\/x-amp-html$|message\/delivery-status$)/.test(type) ||
    (type === 'message/rfc822' && disposition === 'inline');
  return !isBody || (part.childNodes ?? []).some(hasAttachments);
}

/** When the letter was written. If the date is unreadable or clearly wrong, the arrival time is used. */
function writtenAt(written: Date, arrival: Date | string | undefined): Date {
  const arrived = new Date(arrival || Number.NaN);
  const hasArrived = arrived.getTime() > FIRST_MAIL;
  const isPossible =
    written.getTime() > FIRST_MAIL && !(hasArrived && written.getTime() > arrived.getTime() + DAY);
  if (isPossible) return written;
  return hasArrived ? arrived : new Date();
}
