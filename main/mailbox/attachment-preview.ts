import { MAX_ATTACHMENT_BYTES } from '../../shared/compose/draft.ts';
import type { AttachmentPreview } from '../../shared/mail/operations.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';

const MAX_BASE64_LENGTH = Math.ceil(MAX_ATTACHMENT_BYTES / 3) * 4;
const MEDIA_TYPE = /^[a-z0-9!#$&^_.+-]{1,63}\/[a-z0-9!#$&^_.+-]{1,63}$/;

/** What the page may show of an attachment as a server answered it. */
export function attachmentPreview(attachment: unknown): AttachmentPreview {
  const { contentBase64, contentType }: Record<string, unknown> = isRecord(attachment) ? attachment : {};
  if (typeof contentBase64 !== 'string') return unusable();
  if (contentBase64.length > MAX_BASE64_LENGTH) tooLarge();
  const bytes = Buffer.from(contentBase64, 'base64');
  if (bytes.length > MAX_ATTACHMENT_BYTES) tooLarge();
  // The decoder skips what it does not know: only the way back shows that nothing was lost.
  if (bytes.toString('base64') !== contentBase64) unusable();
  return { data: contentBase64, contentType: mediaType(contentType) };
}

/** The bare type in lower case, without parameters such as a name. */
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
