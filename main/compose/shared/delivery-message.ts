import { setImmediate } from 'node:timers/promises';

/** Three bytes make four characters, so pieces of this length join without padding between them. */
const SLICE = 48 * 1024;

type DeliveryFile = { filename: string; content: Buffer };

/**
 * The request that hands a letter to the service: `form` with the member `message`, and in that one the files.
 * Written piece by piece, because 20 MB at once would keep the whole program waiting.
 */
export async function deliveryBody(
  form: object,
  message: object,
  files: readonly DeliveryFile[],
): Promise<Buffer<ArrayBuffer>> {
  const open = JSON.stringify({ ...form, message: { ...message, attachments: [] } }).slice(0, -']}}'.length);
  const heads = files.map(
    ({ filename }, index) =>
      `${index === 0 ? '' : ','}{"filename":${JSON.stringify(filename)},"contentBase64":"`,
  );
  const end = ']}}';
  const sizes = files.map(({ content }) => 4 * Math.ceil(content.length / 3) + '"}'.length);
  const texts = [open, ...heads, end].map((text) => Buffer.byteLength(text));
  const body = Buffer.allocUnsafe([...texts, ...sizes].reduce((total, size) => total + size, 0));
  let at = body.write(open);
  for (const [index, { content }] of files.entries()) {
    at += body.write(heads[index] ?? '', at);
    for (let start = 0; start < content.length; start += SLICE) {
      at += body.write(content.toString('base64', start, start + SLICE), at, 'latin1');
      await setImmediate();
    }
    at += body.write('"}', at);
  }
  body.write(end, at);
  return body;
}
