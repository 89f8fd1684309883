import type { TransformCallback } from 'node:stream';
import type { MimeNode, SplitterChunk } from '@zone-eu/mailsplit';
import { LetterSplitter } from './letter-splitter.ts';

const TEXT_TYPES = ['text/plain', 'text/html', 'message/delivery-status'];
const HALF_TYPES = new Map([
  ['text', 'text/plain'],
  ['html', 'text/html'],
]);

export function holdsParts({ multipart, messageNode }: MimeNode): boolean {
  return Boolean(multipart || messageNode);
}

export function isText(node: MimeNode): boolean {
  return TEXT_TYPES.includes(typeOf(node)) && (!node.disposition || node.disposition === 'inline');
}

/** Old programs write only half of the type, or omit the semicolon. */
export function typeOf({ contentType }: MimeNode): string {
  const [type = ''] = (contentType || '').split(/\s/, 1);
  return HALF_TYPES.get(type) ?? type;
}

/** Skips most of the attachments, which takes a fifth of the time of examining their lines. */
export class TextSplitter extends LetterSplitter {
  #part: MimeNode | undefined;

  override push(chunk: SplitterChunk | null): boolean {
    // Anything else is a boundary line, followed by a header.
    this.#part = chunk?.type === 'node' ? chunk : chunk?.type === 'body' ? chunk.node : undefined;
    return super.push(chunk);
  }

  override _transform(chunk: Buffer, encoding: BufferEncoding, callback: TransformCallback): void {
    const isAttachment = this.#part && !holdsParts(this.#part) && !isText(this.#part);
    super._transform(isAttachment ? outerLines(chunk) : chunk, encoding, callback);
  }
}

/** The first and last line, which may continue in other chunks, or the whole chunk if the part might end in it. */
function outerLines(chunk: Buffer): Buffer {
  if (chunk.includes('--')) return chunk;
  const firstEnd = chunk.indexOf('\n') + 1;
  return Buffer.concat([chunk.subarray(0, firstEnd), chunk.subarray(chunk.lastIndexOf('\n') + 1)]);
}
