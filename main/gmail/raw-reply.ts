import type { JsonRecord } from '../../shared/records.ts';
import { MAX_MESSAGE_BYTES } from '../mail/access/mail-limits.ts';
import { invalidResponse, letterTooLarge } from './gmail-errors.ts';
import { parseReply } from './gmail-replies.ts';

const MAX_ENCODED = Math.ceil(MAX_MESSAGE_BYTES / 3) * 4;
/** The limit for a reply that contains a whole letter. */
export const MAX_RAW_REPLY_BYTES = MAX_ENCODED + 4_096;
/** The limit for the rest of the reply: room for many labels, but far less than a letter. */
const MAX_AROUND = 100_000;
/** Longer than the padding and its escaped form, so that they are never split. */
const HELD_BACK = 16;

type RawReply = { reply: JsonRecord; letter: Buffer[]; size: number };

/**
 * Reads a reply whose member `raw` holds a letter, and decodes that as it arrives. Parsed as one text, it would take
 * several times its size in memory and block the process.
 */
export async function readRawReply(pieces: AsyncIterable<Uint8Array>): Promise<RawReply> {
  const letter: Buffer[] = [];
  let size = 0;
  /** The reply without the letter. */
  let around = '';
  let encoded = '';
  let place: 'before' | 'inside' | 'behind' = 'before';

  function decode(text: string): void {
    const bytes = Buffer.from(text, 'base64url');
    // The decoder silently skips invalid characters, so the length is checked.
    if (bytes.length !== Math.floor((text.length * 3) / 4)) throw invalidResponse();
    size += bytes.length;
    if (size > MAX_MESSAGE_BYTES) throw letterTooLarge();
    letter.push(bytes);
  }

  for await (const piece of pieces) {
    if (around.length > MAX_AROUND) throw invalidResponse();
    let text = Buffer.from(piece).toString('latin1');
    if (place === 'before') {
      around += text;
      const start = /"raw"\s*:\s*"/.exec(around);
      if (!start) continue;
      const end = start.index + start[0].length;
      text = around.slice(end);
      around = around.slice(0, end);
      place = 'inside';
    }
    if (place === 'inside') {
      const end = text.indexOf('"');
      encoded += end < 0 ? text : text.slice(0, end);
      const ready = Math.max(0, Math.floor((encoded.length - HELD_BACK) / 4) * 4);
      if (ready > 0) decode(encoded.slice(0, ready));
      encoded = encoded.slice(ready);
      if (end < 0) continue;
      text = text.slice(end);
      place = 'behind';
    }
    around += text;
  }
  decode(encoded.replace(/(?:=|\\u003d)+$/i, ''));
  return { reply: parseReply(around), letter, size };
}
