import type { AttachmentPreview as AttachmentData } from '../../shared/mail/operations.ts';
import { boundedRaster, rasterImageType } from '../../shared/mail/raster-image.ts';
import { openPicture } from './open-picture.ts';
import {
  decodePreviewData,
  isDeclaredAs,
  normalizePreviewType,
  PREVIEW_MAX_BYTES,
  unsupportedPreview,
} from './preview-data.ts';

export type ImageFile = {
  kind: 'image';
  width: number;
  height: number;
  /** The frame that shows it, as large as it is made. */
  element: HTMLIFrameElement;
  /** Aborted when it is not shown any longer. */
  ended: AbortSignal;
  close(): void;
};
export type PdfFile = {
  kind: 'pdf';
  pages: number;
  /** Draws a page, counted from 1, as wide as `width` layout pixels. */
  render(canvas: HTMLCanvasElement, page: number, width: number, signal: AbortSignal): Promise<void>;
  close(): void;
};
/** An opened file. `close` gives back all it holds, also when it is called twice. */
export type AttachmentPreview = ImageFile | PdfFile;

/** Opens a file by what its bytes are. What the server says of it is only checked against them. */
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
    // The renderer is larger than the rest of the page; most people open few PDF files.
    const { openPdfPreview } = await import('./pdf-preview.ts');
    return openPdfPreview(bytes, signal);
  }
  if (!boundedRaster(bytes, type, PREVIEW_MAX_BYTES)) throw unsupportedPreview();
  return openPicture(new Blob([bytes], { type }), signal);
}
