import { expect, test } from 'vitest';
import { boundedRaster, rasterImageType } from './raster-image.ts';

// Each row: the type, the beginning of a real picture 3 pixels wide, its bytes for the width, and bytes for a width
// that is too large.
test.each([
  ['GIF', '47494638396103000200f00000ff0000', '0300', '0120'],
  ['JPEG', 'ffd8ffe000040000ffffc0000b080002000301011100', '0003', '2001'],
  ['lossy WebP', '52494646340000005745425056503820280000009001009d012a03000200', '0300', '0120'],
  ['lossless WebP', '524946461c000000574542505650384c0f0000002f024000000710fd8ffe', '0240', '0060'],
  ['extended WebP', '52494646560000005745425056503858' + '0a00000010000000020000010000', '0200', '0020'],
])('a %s is taken up to 8,192 pixels a side', (_, header, width, tooWide) => {
  const at = header.lastIndexOf(width);
  const wide = header.slice(0, at) + tooWide + header.slice(at + 4);
  const [picture, widePicture] = [header, wide].map((hex) => Buffer.from(hex, 'hex'));
  if (!picture || !widePicture) throw new Error('no picture');
  const type = rasterImageType(picture);
  expect(boundedRaster(picture, type, 1_000)).toBe(true);
  expect(boundedRaster(widePicture, type, 1_000)).toBe(false);
  expect(boundedRaster(picture.subarray(0, 9), type, 1_000)).toBe(false);
});
