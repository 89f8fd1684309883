export const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'] as const;
type RasterType = (typeof IMAGE_TYPES)[number];

/** The maximum size of one picture in a message. */
export const MAX_IMAGE_BYTES = 2 * 1024 * 1024;
const MAX_SIDE = 8_192;
const MAX_PIXELS = 24_000_000;

type Size = { width: number; height: number };

/** Returns the type by the first bytes, whatever the declared one is; empty for anything but the four formats. */
export function rasterImageType(bytes: Uint8Array): RasterType | '' {
  const start = text(bytes, 0, 12);
  if (start.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png';
  if (start.startsWith('\xff\xd8\xff')) return 'image/jpeg';
  if (start.startsWith('GIF87a') || start.startsWith('GIF89a')) return 'image/gif';
  if (start.startsWith('RIFF') && start.startsWith('WEBP', 8)) return 'image/webp';
  return '';
}

/** Returns whether this is a picture of the type and small enough to decode without risk. */
export function boundedRaster(bytes: Uint8Array, type: string, maxBytes: number): boolean {
  if (!Number.isInteger(maxBytes) || bytes.length > maxBytes) return false;
  const sniffed = rasterImageType(bytes);
  if (sniffed === '' || sniffed !== type) return false;
  const size = imageDimensions[sniffed](bytes, new DataView(bytes.buffer, bytes.byteOffset, bytes.length));
  if (!size) return false;
  const { width, height } = size;
  const sidesFit = width >= 1 && width <= MAX_SIDE && height >= 1 && height <= MAX_SIDE;
  return sidesFit && width * height <= MAX_PIXELS;
}

const text = (bytes: Uint8Array, start: number, end: number) =>
  String.fromCharCode(...bytes.subarray(start, end));
const chunkName = (bytes: Uint8Array) => text(bytes, 12, 16);

const imageDimensions: Record<RasterType, (bytes: Uint8Array, view: DataView) => Size | undefined> = {
  'image/png': (bytes, view) =>
    bytes.length >= 24 && chunkName(bytes) === 'IHDR'
      ? { width: view.getUint32(16), height: view.getUint32(20) }
      : undefined,
  'image/gif': (bytes, view) =>
    bytes.length >= 10 ? { width: view.getUint16(6, true), height: view.getUint16(8, true) } : undefined,
  'image/jpeg': jpegSize,
  'image/webp': webpSize,
};

/** Returns whether the marker starts a frame; the excluded numbers mark tables. */
const isFrameStart = (marker: number) =>
  marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc;

function jpegSize(bytes: Uint8Array, view: DataView): Size | undefined {
  let at = 2;
  while (at + 4 <= bytes.length && bytes[at] === 0xff) {
    while (bytes[at] === 0xff) at += 1;
    const marker = bytes[at] ?? 0xd9;
    at += 1;
    if (marker === 0xda || marker === 0xd9 || at + 2 > bytes.length) return undefined;
    const length = view.getUint16(at);
    if (length < 2 || at + length > bytes.length) return undefined;
    if (isFrameStart(marker) && length >= 8) {
      return { width: view.getUint16(at + 5), height: view.getUint16(at + 3) };
    }
    at += length;
  }
  return undefined;
}

function webpSize(bytes: Uint8Array, view: DataView): Size | undefined {
  const format = chunkName(bytes);
  if (format === 'VP8X' && bytes.length >= 30) {
    // Each number has three bytes: read four and drop the extra one.
    return { width: 1 + (view.getUint32(24, true) & 0xffffff), height: 1 + (view.getUint32(26, true) >>> 8) };
  }
  if (format === 'VP8L' && bytes.length >= 25 && bytes[20] === 0x2f) {
    const packed = view.getUint32(21, true);
    return { width: 1 + (packed & 0x3fff), height: 1 + ((packed >>> 14) & 0x3fff) };
  }
  const isLossy = format === 'VP8 ' && bytes.length >= 30 && text(bytes, 23, 26) === '\x9d\x01\x2a';
  if (!isLossy) return undefined;
  return { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff };
}
