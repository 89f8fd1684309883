import { IMAGE_TYPES } from '../../shared/mail/raster-image.ts';
import { UserError } from '../../shared/user-error.ts';

export const PREVIEW_MAX_BYTES = 20 * 1024 * 1024;
const MAX_BASE64_LENGTH = Math.ceil(PREVIEW_MAX_BYTES / 3) * 4;

const PREVIEW_TYPES: readonly string[] = [...IMAGE_TYPES, 'application/pdf'];
/** The types that senders declare when they don't know the file's type. */
const GENERIC_TYPES = ['', 'application/octet-stream', 'application/binary'];
const UNSUPPORTED = 'ATTACHMENT_PREVIEW_UNSUPPORTED';

/** The error for files that can't be previewed, where trying again won't help. */
export const unsupportedPreview = (cause?: unknown) =>
  new UserError('Предпросмотр этого вложения недоступен.', { code: UNSUPPORTED, cause });

/** The error for a picture that the browser can't show after all. */
export const brokenPicture = (cause?: unknown) =>
  new UserError('Предпросмотр этого изображения недоступен.', { code: UNSUPPORTED, cause });

export const isUnsupported = (failure: unknown) =>
  failure instanceof UserError && failure.code === UNSUPPORTED;

type Described = { filename: string; contentType: string; size?: number };

/** Returns whether the list offers a preview, judging by the name, type and size that the letter declares. */
export function isPreviewableAttachment({ filename, contentType, size = 0 }: Described): boolean {
  if (size > PREVIEW_MAX_BYTES) return false;
  const type = normalizePreviewType(contentType);
  const hasKnownName = /\.(?:pdf|jpe?g|png|gif|webp)$/i.test(filename);
  return PREVIEW_TYPES.includes(type) || (GENERIC_TYPES.includes(type) && hasKnownName);
}

export function normalizePreviewType(contentType: unknown): string {
  if (typeof contentType !== 'string') return '';
  const [type = ''] = contentType.split(';', 1);
  const bare = type.trim().toLowerCase();
  return bare === 'image/jpg' ? 'image/jpeg' : bare;
}

/** Returns whether a file of the type `real` may be declared as `declared`. */
export function isDeclaredAs(declared: string, real: string): boolean {
  return declared === real || GENERIC_TYPES.includes(declared);
}

/** Checks the length before decoding. */
export function decodePreviewData(data: string): Uint8Array<ArrayBuffer> {
  if (!data || data.length > MAX_BASE64_LENGTH || data.length % 4 !== 0) throw unsupportedPreview();
  if (!/^[A-Za-z\d+/]+={0,2}$/.test(data)) throw unsupportedPreview();
  const text = atob(data);
  if (text.length > PREVIEW_MAX_BYTES) throw unsupportedPreview();
  const bytes = new Uint8Array(text.length);
  for (let index = 0; index < text.length; index += 1) bytes[index] = text.charCodeAt(index);
  return bytes;
}
