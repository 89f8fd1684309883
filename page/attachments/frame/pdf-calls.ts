export type PdfResource = { kind: 'cMapUrl' | 'standardFontDataUrl'; filename: string };
export type DrawnPage = { width: number; height: number; pixels: Uint8ClampedArray<ArrayBuffer> };

/** What the frame does for the page. */
export type PdfFrameCalls = {
  /** Answers how many pages the file has. */
  open(file: { data: Uint8Array<ArrayBuffer> }): Promise<number>;
  /** As wide as `width` pixels, if that isn't too large. Ends the drawing before. */
  draw(wanted: { number: number; width: number }): Promise<DrawnPage>;
};

/** What the page does for the frame, which reaches nothing. */
export type PdfPageCalls = { load(resource: PdfResource): Promise<Uint8Array<ArrayBuffer>> };
