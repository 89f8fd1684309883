import { unsupportedPreview } from './preview-data.ts';

const PDF_PAGE_MAX_PIXELS = 8_000_000;
const PDF_PAGE_MAX_SIDE = 4_096;

/** Returns the scale at which a page is drawn: as wide as wanted, as far as memory allows. */
export function pageScale({ width, height }: { width: number; height: number }, wanted: number): number {
  const scale = Math.min(
    wanted / width,
    PDF_PAGE_MAX_SIDE / width,
    PDF_PAGE_MAX_SIDE / height,
    Math.sqrt(PDF_PAGE_MAX_PIXELS / (width * height)),
  );
  if (!(scale > 0 && scale < Number.POSITIVE_INFINITY)) throw unsupportedPreview();
  return scale;
}
