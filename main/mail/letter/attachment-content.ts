import type { EncodedAttachment } from '../../../shared/mail/message.ts';
import { libmime } from './libmime.ts';
import { safeFilename } from './safe-filename.ts';

/** A part from the MIME parser. A streamed part has no size yet. */
type ParsedAttachment = {
  filename?: string | undefined;
  contentType?: string | undefined;
  size?: number | undefined;
  content?: unknown;
};

/** Adds an extension for the type, because most systems choose the program by it. */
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

/** Reads a part to its end. The bytes are kept only if all of them fit into `limit`. */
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
