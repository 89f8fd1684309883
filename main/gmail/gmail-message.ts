/*
 * Fetches single Gmail messages and turns them into list summaries. The id and the label list are
 * checked strictly, and a reply that fails is refused. The other fields are read leniently, so a
 * missing snippet, date or size gets a default and doesn't cost the reader the message. Header
 * fields and attachments both come from the payload, whose nested parts are requested down to a
 * fixed depth.
 */
import { roleNamed } from '../../shared/mail/folder-roles.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { BodyStructure } from '../mail/imap/imap-client.ts';
import type { LetterHeader } from '../mail/letter/letter-header.ts';
import { listedMessageId } from '../mail/list/listed-message-id.ts';
import { hasAttachments, headerSummary } from '../mail/list/message-summary.ts';
import type { AskGmail } from './gmail-client.ts';
import { invalidResponse } from './gmail-errors.ts';
import type { GmailFolder } from './gmail-folders.ts';
import type { GmailOperation } from './gmail-operation.ts';
import { isGmailId } from './gmail-values.ts';

const PART = 'mimeType,filename,headers(name,value)';
const PART_LEVELS = 5;
/**
 * Each step wraps the previous text in one more level: two steps would give `P,parts(P,parts(P))`,
 * with P for `PART`. Parts nested more than five levels below the payload aren't requested, so
 * `bodyStructure` can't see them.
 */
const payloadFields = Array.from({ length: PART_LEVELS }).reduce<string>(
  (below) => `${PART},parts(${below})`,
  PART,
);
/** The fields needed for a summary, without the letter's text. */
export const summaryFields = `id,threadId,labelIds,internalDate,snippet,sizeEstimate,payload(${payloadFields})`;
export const labelFields = 'id,labelIds';

const MAX_RECIPIENTS = 100;
const MAX_RECIPIENTS_LENGTH = 32_000;

/** A message from Gmail. Only the fields named here have been checked. */
export type GmailMessage = JsonRecord & { id: string; labelIds: string[] };

export function asGmailMessage(value: unknown): GmailMessage {
  // Gmail leaves out the list when the message has no labels.
  const { id, labelIds = [] } = isRecord(value) ? value : {};
  if (!isRecord(value) || !isGmailId(id) || !Array.isArray(labelIds)) throw invalidResponse();
  // The checked fields come after the spread, so that the empty default for `labelIds` replaces a
  // missing list.
  return { ...value, id, labelIds };
}

/** Each message needs its own request, and Gmail limits concurrent requests. */
export const METADATA_AT_ONCE = 6;

/** Null when Gmail no longer has the message. Without `summary`, only the labels are requested. */
export async function getMetadata(
  ask: AskGmail,
  id: unknown,
  { summary = true } = {},
): Promise<GmailMessage | null> {
  // The id becomes part of the request path, so it is checked before anything is sent.
  if (!isGmailId(id)) throw invalidResponse();
  const query = summary
    ? { format: 'full', fields: summaryFields }
    : { format: 'minimal', fields: labelFields };
  try {
    const message = asGmailMessage(await ask(`/messages/${id}`, { query }));
    // Otherwise the labels and header of one message could be shown under the id of another.
    if (message.id !== id) throw invalidResponse();
    return message;
  } catch (error) {
    if (errorCode(error) === 'NOT_FOUND') return null;
    throw error;
  }
}

/** The message's summary in this folder. The header is taken from the payload unless another one is given. */
export function messageSummary(
  { account, numbers }: Pick<GmailOperation, 'account' | 'numbers'>,
  folder: GmailFolder,
  message: GmailMessage,
  uid: number | undefined,
  header: LetterHeader = payloadHeader(message.payload),
): MessageSummary {
  const { id, snippet, sizeEstimate } = message;
  // Numbers are assigned by the caller beforehand; a message left out of that step ends here.
  if (uid === undefined) throw new Error('A listed message has no number.');
  const summary = headerSummary(header, MAX_RECIPIENTS_LENGTH);
  const folderRole = roleNamed(folder.path);
  // Later fields win over `...summary`: the recipient lists are cut to 100, and the date is
  // Gmail's arrival time, whatever the header says. The preview is unescaped before it is cut to
  // 240 characters, so the cut can't split an entity.
  return {
    id: listedMessageId(account.id, folder.path, uid),
    uid,
    uidValidity: numbers.epoch,
    accountId: account.id,
    folder: folder.path,
    ...(folderRole && { folderRole }),
    emailId: id,
    ...summary,
    to: summary.to.slice(0, MAX_RECIPIENTS),
    cc: summary.cc.slice(0, MAX_RECIPIENTS),
    date: arrival(message).toISOString(),
    preview: typeof snippet === 'string' ? unescapeSnippet(snippet).slice(0, 240) : '',
    ...flagsOf(message),
    hasAttachments: hasAttachments(bodyStructure(message.payload)),
    size: Number.isSafeInteger(sizeEstimate) ? Number(sizeEstimate) : 0,
  };
}

export const flagsOf = ({ labelIds }: Pick<GmailMessage, 'labelIds'>) => ({
  read: !labelIds.includes('UNREAD'),
  starred: labelIds.includes('STARRED'),
});

function arrival({ internalDate }: GmailMessage): Date {
  // Gmail sends milliseconds as a string: "1700000000000" gives 2023-11-14T22:13:20.000Z. An
  // unusable value becomes the start of 1970, because `toISOString` throws on an invalid date.
  const date = new Date(typeof internalDate === 'string' ? Number(internalDate) : Number.NaN);
  return Number.isNaN(date.getTime()) ? new Date(0) : date;
}

type Field = { name: string; value: string };

function fieldsOf(part: unknown): Field[] {
  const headers = isRecord(part) && Array.isArray(part.headers) ? part.headers : [];
  return headers.filter((field) => typeof field?.name === 'string' && typeof field.value === 'string');
}

/** If a field occurs twice, the later one is used. */
function payloadHeader(payload: unknown): LetterHeader {
  // Only the line break of a folded value is removed and the space or tab after it stays, so
  // "a\r\n b" becomes "a b". Names are stored in lower case, and lookups must use that form.
  return new Map(
    fieldsOf(payload).map(({ name, value }) => [name.toLowerCase(), [value.replace(/\r?\n(?=[ \t])/g, '')]]),
  );
}

function bodyStructure(part: unknown): BodyStructure | undefined {
  if (!isRecord(part)) return undefined;
  const { mimeType, filename, parts } = part;
  // Only the part before the first semicolon is kept as the disposition: `attachment;
  // filename="a.pdf"` gives `attachment`. The file name comes from Gmail's own field, and an empty
  // one counts as none.
  const disposition = fieldsOf(part).find(({ name }) => name.toLowerCase() === 'content-disposition');
  const children = Array.isArray(parts) ? parts.map(bodyStructure) : [];
  return {
    type: typeof mimeType === 'string' ? mimeType : '',
    ...(disposition && { disposition: disposition.value.split(';')[0]?.trim() ?? '' }),
    ...(typeof filename === 'string' && filename !== '' && { dispositionParameters: { filename } }),
    childNodes: children.filter((child) => child !== undefined),
  };
}

const ESCAPED: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'" };

/** Gmail escapes the snippet for HTML, but it is shown as plain text. */
function unescapeSnippet(snippet: string): string {
  // All entities are replaced in a single pass, so `&amp;lt;` becomes the text `&lt;` and not `<`.
  return snippet.replace(/&(amp|lt|gt|quot|#39);/g, (entity, name) => ESCAPED[name] ?? entity);
}
