/*
 * Reads a stored raw letter as a stream, either whole for display or just for the attachments
 * asked for by index. Each reader hands `parseMail` a callback that receives the attachments one
 * at a time, and builds its result once parsing has ended. Byte budgets that shrink from one
 * attachment to the next limit what is kept in memory. Requested indices are checked before any
 * parsing starts.
 */
import type { Readable } from 'node:stream';
import { MAX_ATTACHMENT_BYTES } from '../../../shared/compose/draft.ts';
import type { FormattedMessage } from '../../../shared/mail/document.ts';
import type { EncodedAttachment, MessageSummary } from '../../../shared/mail/message.ts';
import { rasterImageType } from '../../../shared/mail/raster-image.ts';
import { fail } from '../../kit/input/mail-input.ts';
import { MAX_ARCHIVE_INLINE_BYTES } from '../access/mail-limits.ts';
import { attachmentMetadata, collectArchiveAttachment, encodedAttachment } from './attachment-content.ts';
import { mailDocument } from './mail-document.ts';
import { parseMail } from './parse-mail.ts';

const MAX_INDEX = 1_000;
const MAX_INDICES = 20;
const PREVIEW_LENGTH = 240;
/** Enough to find a preview even after much white space. */
const PREVIEW_SOURCE_LENGTH = 20_000;

type InlineImage = { contentId: string; content: Buffer };

/** Reads a raw letter for the reader, from the server or the archive. */
export async function readArchivedMessage(
  summary: MessageSummary,
  source: Readable,
): Promise<FormattedMessage> {
  // The callback fills both lists during parsing: every attachment is listed, while `images` holds
  // just those that the document may show inline.
  const attachments: FormattedMessage['attachments'] = [];
  const images: InlineImage[] = [];
  let room = MAX_ARCHIVE_INLINE_BYTES;
  const { html, from, ...letter } = await parseMail(source, async (attachment) => {
    const { index, contentId } = attachment;
    // Without a content ID the HTML can't refer to the attachment, so it gets no room and just its
    // size is used.
    const { size, content } = await collectArchiveAttachment(attachment.content, contentId ? room : 0);
    attachments.push({ index, ...attachmentMetadata({ ...attachment, size }) });
    // The image type is judged by the bytes, not by the type the letter declares. A rejected image
    // stays in the attachment list, because it was added above.
    if (!contentId || !content || !rasterImageType(content)) return;
    // Only images that are kept use up room, so a small image may still fit after a large one was
    // left out.
    room -= size;
    images.push({ contentId, content });
  });
  // The order of the spreads matters: fields of the letter replace those of the summary, and the
  // fields written out below replace both.
  return {
    ...summary,
    ...letter,
    // An old stored summary may lack the address.
    from: from.address ? from : summary.from,
    preview: letter.text.slice(0, PREVIEW_SOURCE_LENGTH).replace(/\s+/g, ' ').slice(0, PREVIEW_LENGTH),
    ...(await mailDocument(html, images)),
    hasAttachments: attachments.length > 0,
    attachments,
  };
}

/** Passes the content of one attachment to `consume`, which may stop early. */
export async function withArchivedAttachment<Result>(
  source: Readable,
  index: number,
  consume: (attachment: { filename: string; contentType: string }, content: Readable) => Promise<Result>,
): Promise<Result> {
  checkedIndices(source, [index]);
  // A list instead of a plain variable, so that a consumer returning undefined isn't mistaken for
  // a missing attachment.
  const results: Result[] = [];
  await parseMail(source, async (attachment) => {
    if (attachment.index !== index) return;
    const { filename, contentType } = attachmentMetadata(attachment);
    results.push(await consume({ filename, contentType }, attachment.content));
  });
  const [result] = results;
  return results.length > 0 ? (result as Result) : attachmentMissing();
}

/** The attachments in the order of `indices`. */
export async function readArchivedAttachments(
  source: Readable,
  indices: readonly number[],
  attachmentBundle = false,
): Promise<EncodedAttachment[]> {
  // A set for quick lookup while parsing; the order of `indices` is restored at the end, since
  // attachments arrive in the order of the letter.
  const wanted = new Set(checkedIndices(source, indices, attachmentBundle));
  const found = new Map<number, EncodedAttachment>();
  let room = MAX_ATTACHMENT_BYTES;
  let isOversized = false;
  await parseMail(source, async (attachment) => {
    if (!wanted.has(attachment.index)) return;
    const { size, content } = await collectArchiveAttachment(attachment.content, room);
    if (content) found.set(attachment.index, encodedAttachment({ ...attachment, content }));
    else isOversized = true;
    // The limit applies to all requested attachments together: after one of 15 MB, one of 6 MB no
    // longer fits into 20 MB.
    room -= content ? size : 0;
  });
  // Checked before the lookup, which would otherwise report an oversized attachment as not found.
  if (isOversized) return fail('Вложения превышают лимит 20 МБ', 'TOO_LARGE');
  return indices.map((index) => found.get(index) ?? attachmentMissing());
}

/**
 * Accepts a non-empty list of distinct integers from 0 to MAX_INDEX and returns it unchanged.
 * Numbers given as strings are refused.
 */
export function validateAttachmentIndices(indices: unknown, attachmentBundle = false): number[] {
  // A bundle may name every valid index; counting from 0, these are 1,001.
  const most = attachmentBundle ? MAX_INDEX + 1 : MAX_INDICES;
  const isList = Array.isArray(indices) && indices.length > 0 && indices.length <= most;
  const isIndex = (index: unknown) =>
    Number.isInteger(index) && Number(index) >= 0 && Number(index) <= MAX_INDEX;
  if (!isList || !indices.every(isIndex) || new Set(indices).size !== indices.length) {
    return fail('Некорректное вложение');
  }
  return indices;
}

function checkedIndices(source: Readable, indices: readonly number[], attachmentBundle?: boolean): number[] {
  try {
    return validateAttachmentIndices(indices, attachmentBundle);
  } catch (error) {
    // The parser never gets to read the stream in this case, so it has to be released here.
    source.destroy();
    throw error;
  }
}

const attachmentMissing = () => fail('Вложение не найдено', 'NOT_FOUND');
