import type { EncodedAttachment } from '../../../shared/mail/message.ts';
import { withoutDirectionMarks } from '../../../shared/text.ts';
import { libmime } from './libmime.ts';

const MAX_FILENAME_LENGTH = 200;

/** A part as the MIME parser hands it over; a streamed part has no size yet. */
type ParsedAttachment = {
  filename?: string | undefined;
  contentType?: string | undefined;
  size?: number | undefined;
  content?: unknown;
};

/** The bare file name of whatever a message calls its attachment. */
export function safeFilename(value: unknown): string {
  const path = withoutDirectionMarks(String(value || 'attachment'))
    .replaceAll('\\', '/')
    .replace(/\/+$/, '');
  const name = path
    .slice(path.lastIndexOf('/') + 1)
    .replace(/[\x00-\x1f\x7f]/g, '')
    // A long gap would push the extension out of sight.
    .replace(/\s{2,}/g, ' ');
  // The extension tells what opens the file.
  const extension = /\.[^.]{1,20}$/.exec(name)?.[0] ?? '';
  const isLong = name.length > MAX_FILENAME_LENGTH;
  return (isLong ? name.slice(0, MAX_FILENAME_LENGTH - extension.length) + extension : name) || 'attachment';
}

/** Most systems choose by the extension what opens a file. */
function namedByType(filename = '', contentType = ''): string {
  const extension = libmime.detectExtension(contentType);
  if (contentType === 'message/rfc822')
    return /\.eml$/i.test(filename) ? filename : `${filename || 'attachment'}.eml`;
  return filename || extension === 'bin' ? filename : `attachment.${extension}`;
}

export function attachmentMetadata(attachment: ParsedAttachment) {
  const { filename, contentType, size, content } = attachment;
  return {
    filename: safeFilename(namedByType(filename, contentType)),
    contentType: contentType || 'application/octet-stream',
    size: size ?? (Buffer.isBuffer(content) ? content.length : 0),
  };
}

export function encodedAttachment(attachment: ParsedAttachment & { content: Buffer }): EncodedAttachment {
  const { content } = attachment;
  return {
    ...attachmentMetadata(attachment),
    size: content.length,
    contentBase64: content.toString('base64'),
  };
}

/** Reads a part to its end. Its bytes are kept only when all of them fit in `limit`. */
export async function collectArchiveAttachment(
  part: AsyncIterable<Buffer>,
  limit: number,
): Promise<{ size: number; content?: Buffer }> {
  let size = 0;
  let chunks: Buffer[] = [];
  for await (const chunk of part) {
    size += chunk.length;
    if (size <= limit) chunks.push(chunk);
    else chunks = [];
  }
  return size <= limit ? { size, content: Buffer.concat(chunks, size) } : { size };
}
