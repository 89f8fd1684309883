import type { AttachmentContent } from '../sending/letter-attachments.ts';
import { base64BlobOf } from './body-in-slices.ts';

const END = ']}}';

/** The request that hands a letter to the service: `form` with the member `message`, and in that one the files. */
export async function deliveryBody(
  form: object,
  message: object,
  files: readonly AttachmentContent[],
): Promise<Blob> {
  const parts: (string | Blob)[] = [
    JSON.stringify({ ...form, message: { ...message, attachments: [] } }).slice(0, -END.length),
  ];
  for (const [index, { filename, bytes }] of files.entries()) {
    const separator = index === 0 ? '' : ',';
    parts.push(
      `${separator}{"filename":${JSON.stringify(filename)},"contentBase64":"`,
      await base64BlobOf(bytes),
      '"}',
    );
  }
  return new Blob([...parts, END]);
}
