import type { FileHandle } from 'node:fs/promises';

/** Reads exactly `length` bytes, or throws the error of `tooShort`. */
export async function readExactly(
  file: FileHandle,
  position: number,
  length: number,
  tooShort: () => Error,
): Promise<Buffer> {
  const content = Buffer.allocUnsafe(length);
  for (let filled = 0; filled < length; ) {
    const { bytesRead } = await file.read(content, filled, length - filled, position + filled);
    if (bytesRead === 0) throw tooShort();
    filled += bytesRead;
  }
  return content;
}
