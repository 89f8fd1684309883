/** Decodes base64 text if it is canonical and its length is within the limits. */
export function exactBase64(value: unknown, minBytes: number, maxBytes: number): Buffer | undefined {
  if (typeof value !== 'string' || value.length > Math.ceil(maxBytes / 3) * 4) return undefined;
  const bytes = Buffer.from(value, 'base64');
  const isSound = bytes.length >= minBytes && bytes.length <= maxBytes && bytes.toString('base64') === value;
  return isSound ? bytes : undefined;
}
