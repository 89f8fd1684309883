import { base64BlobOf } from './body-in-slices.ts';

type DeliveryFile = { filename: string; content: Buffer };

const END = ']}}';

/** The request that hands a letter to the service: `form` with the member `message`, and in that one the files. */
export async function deliveryBody(
  form: object,
  message: object,
  files: readonly DeliveryFile[],
): Promise<Blob> {
  const parts: (string | Blob)[] = [
    JSON.stringify({ ...form, message: { ...message, attachments: [] } }).slice(0, -END.length),
  ];
  for (const [index, { filename, content }] of files.entries()) {
    const separator = index === 0 ? '' : ',';
    parts.push(
      `${separator}{"filename":${JSON.stringify(filename)},"contentBase64":"`,
      await base64BlobOf(content),
      '"}',
    );
  }
  return new Blob([...parts, END]);
}
