export const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'] as const;
export type RasterType = (typeof IMAGE_TYPES)[number];

/** One picture in a message, from the network or inside it. */
export const MAX_IMAGE_BYTES = 2 * 1024 * 1024;
const MAX_SIDE = 8_192;
const MAX_PIXELS = 24_000_000;

type Size = { width: number; height: number };

/** What the first bytes say, whatever the picture is called; empty for anything but the four formats. */
export function rasterImageType(bytes: Uint8Array): RasterType | '' {
  const start = Buffer.from(bytes.subarray(0, 12)).toString('latin1');
  if (start.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png';
  if (start.startsWith('\xff\xd8\xff')) return 'image/jpeg';
  if (start.startsWith('GIF87a') || start.startsWith('GIF89a')) return 'image/gif';
  if (start.startsWith('RIFF') && start.startsWith('WEBP', 8)) return 'image/webp';
  return '';
}

/** True for a picture of this type that is small enough to decode without risk. */
export function boundedRaster(bytes: Buffer, type: string, maxBytes: number): boolean {
  if (!Number.isInteger(maxBytes) || bytes.length > maxBytes) return false;
  const sniffed = rasterImageType(bytes);
  if (sniffed === '' || sniffed !== type) return false;
  const size = readSize[sniffed](bytes);
  if (!size) return false;
  const { width, height } = size;
  const sidesFit = width >= 1 && width <= MAX_SIDE && height >= 1 && height <= MAX_SIDE;
  return sidesFit && width * height <= MAX_PIXELS;
}

const readSize: Record<RasterType, (bytes: Buffer) => Size | undefined> = {
  'image/png': (bytes) =>
    bytes.length >= 24 && chunkName(bytes) === 'IHDR'
      ? { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) }
      : undefined,
  'image/gif': (bytes) =>
    bytes.length >= 10 ? { width: bytes.readUInt16LE(6), height: bytes.readUInt16LE(8) } : undefined,
  'image/jpeg': jpegSize,
  'image/webp': webpSize,
};

const chunkName = (bytes: Buffer) => bytes.toString('latin1', 12, 16);

/** Start-of-frame markers; the numbers left out are tables. */
const isFrameStart = (marker: number) =>
  marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc;

function jpegSize(bytes: Buffer): Size | undefined {
  let at = 2;
  while (at + 4 <= bytes.length && bytes[at] === 0xff) {
    while (bytes[at] === 0xff) at += 1;
    const marker = bytes[at] ?? 0xd9;
    at += 1;
    if (marker === 0xda || marker === 0xd9 || at + 2 > bytes.length) return undefined;
    const length = bytes.readUInt16BE(at);
    if (length < 2 || at + length > bytes.length) return undefined;
    if (isFrameStart(marker) && length >= 8) {
      return { width: bytes.readUInt16BE(at + 5), height: bytes.readUInt16BE(at + 3) };
    }
    at += length;
  }
  return undefined;
}

function webpSize(bytes: Buffer): Size | undefined {
  const format = chunkName(bytes);
  if (format === 'VP8X' && bytes.length >= 30) {
    return { width: 1 + bytes.readUIntLE(24, 3), height: 1 + bytes.readUIntLE(27, 3) };
  }
  if (format === 'VP8L' && bytes.length >= 25 && bytes[20] === 0x2f) {
    const packed = bytes.readUInt32LE(21);
    return { width: 1 + (packed & 0x3fff), height: 1 + ((packed >>> 14) & 0x3fff) };
  }
  const isLossy =
    format === 'VP8 ' && bytes.length >= 30 && bytes.toString('latin1', 23, 26) === '\x9d\x01\x2a';
  if (!isLossy) return undefined;
  return { width: bytes.readUInt16LE(26) & 0x3fff, height: bytes.readUInt16LE(28) & 0x3fff };
}
