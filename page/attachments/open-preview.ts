import type { AttachmentPreview as AttachmentData } from '../../shared/mail/operations.ts';
import { boundedRaster, rasterImageType } from '../../shared/mail/raster-image.ts';
import { type ImageFile, openPicture } from './open-picture.ts';
import type { PdfFile } from './pdf-preview.ts';
import {
  decodePreviewData,
  isDeclaredAs,
  normalizePreviewType,
  PREVIEW_MAX_BYTES,
  unsupportedPreview,
} from './preview-data.ts';

/** An opened file. `close` frees everything it holds and may be called twice. */
export type AttachmentPreview = ImageFile | PdfFile;

/** Opens a file according to its bytes. The declared type is only compared with them. */
export async function openAttachmentPreview(
  { data, contentType }: AttachmentData,
  signal: AbortSignal,
): Promise<AttachmentPreview> {
  signal.throwIfAborted();
  const bytes = decodePreviewData(data);
  const isPdf = String.fromCharCode(...bytes.subarray(0, 5)) === '%PDF-';
  const type = isPdf ? 'application/pdf' : rasterImageType(bytes);
  if (!type || !isDeclaredAs(normalizePreviewType(contentType), type)) throw unsupportedPreview();
  if (isPdf) {
    // Loaded only when needed: the PDF renderer is larger than the rest of the page.
    const { openPdfPreview } = await import('./pdf-preview.ts');
    return openPdfPreview(bytes, signal);
  }
  if (!boundedRaster(bytes, type, PREVIEW_MAX_BYTES)) throw unsupportedPreview();
  return openPicture(new Blob([bytes], { type }), signal);
}
