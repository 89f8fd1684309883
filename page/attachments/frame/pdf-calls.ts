export type PdfResource = { kind: 'cMapUrl' | 'standardFontDataUrl'; filename: string };
export type DrawnPage = { width: number; height: number; pixels: Uint8ClampedArray<ArrayBuffer> };

/** Calls from the page to the frame. */
export type PdfFrameCalls = {
  /** Returns the number of pages. */
  open(file: { data: Uint8Array<ArrayBuffer> }): Promise<number>;
  /** Draws a page `width` pixels wide, or smaller if that would be too large. Cancels a drawing still in progress. */
  draw(wanted: { number: number; width: number }): Promise<DrawnPage>;
};

/** Calls from the frame to the page. The frame itself can load nothing. */
export type PdfPageCalls = { load(resource: PdfResource): Promise<Uint8Array<ArrayBuffer>> };
