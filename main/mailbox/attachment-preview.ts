import { MAX_ATTACHMENT_BYTES } from '../../shared/compose/draft.ts';
import type { AttachmentPreview } from '../../shared/mail/operations.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';

const MAX_BASE64_LENGTH = Math.ceil(MAX_ATTACHMENT_BYTES / 3) * 4;
/** A multiple of four, so that every piece decodes to whole bytes. */
const PIECE_LENGTH = 256 * 1024;
const MEDIA_TYPE = /^[a-z0-9!#$&^_.+-]{1,63}\/[a-z0-9!#$&^_.+-]{1,63}$/;

/** Checks an attachment from the server and returns it for the page's preview. */
export function attachmentPreview(attachment: unknown): AttachmentPreview {
  const { contentBase64, contentType }: Record<string, unknown> = isRecord(attachment) ? attachment : {};
  if (typeof contentBase64 !== 'string') return unusable();
  if (contentBase64.length > MAX_BASE64_LENGTH) tooLarge();
  if (Buffer.byteLength(contentBase64, 'base64') > MAX_ATTACHMENT_BYTES) tooLarge();
  if (!isBase64(contentBase64)) unusable();
  return { data: contentBase64, contentType: mediaType(contentType) };
}

/** The decoder skips invalid characters, so encode again and compare: in pieces, to save memory. */
function isBase64(text: string): boolean {
  for (let start = 0; start < text.length; start += PIECE_LENGTH) {
    const piece = text.slice(start, start + PIECE_LENGTH);
    const isEarlyEnd = piece.endsWith('=') && start + PIECE_LENGTH < text.length;
    if (isEarlyEnd || Buffer.from(piece, 'base64').toString('base64') !== piece) return false;
  }
  return true;
}

/** Returns the media type in lower case, without parameters such as a name. */
export function mediaType(contentType: unknown): string {
  const [type = ''] = String(contentType ?? '').split(';', 1);
  const bare = type.trim().toLowerCase();
  return MEDIA_TYPE.test(bare) ? bare : 'application/octet-stream';
}

function unusable(): never {
  throw new UserError('Почтовый сервер вернул некорректное вложение.');
}

function tooLarge(): never {
  throw new UserError('Вложение превышает лимит предпросмотра 20 МиБ.');
}
