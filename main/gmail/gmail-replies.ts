/*
 * Reads the body of a Gmail reply under a size limit and parses it as a JSON object. replyPieces
 * yields the body and reports each piece through onData; readJson collects such pieces and passes
 * the text to parseReply.
 */
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { hasTooManyValues } from '../kit/input/json-values.ts';
import { invalidResponse, networkFailure } from './gmail-errors.ts';

type Limits = {
  maxBytes: number;
  oversized: () => UserError;
  onData: () => void;
};

/** Yields the body of a reply in pieces. Fails when it exceeds the allowed size. */
export async function* replyPieces(
  { headers, body }: Response,
  { maxBytes, oversized, onData }: Limits,
): AsyncGenerator<Uint8Array> {
  if (!body) throw invalidResponse();
  // A missing header gives 0 and an unreadable one NaN. Neither exceeds the limit, so the count of
  // received bytes below decides.
  let size = Number(headers.get('content-length'));
  if (size > maxBytes) {
    await body.cancel();
    throw oversized();
  }
  size = 0;
  try {
    for await (const piece of body) {
      onData();
      size += piece.length;
      if (size > maxBytes) throw oversized();
      yield piece;
    }
  } catch (error) {
    // The size error thrown in the loop also lands here and must keep its own code.
    if (error instanceof UserError) throw error;
    throw networkFailure('Не удалось получить ответ от Gmail.', error);
  }
}

export async function readJson(pieces: AsyncIterable<Uint8Array>): Promise<JsonRecord> {
  const read: Uint8Array[] = [];
  for await (const piece of pieces) read.push(piece);
  // Joined before decoding, because a piece may end in the middle of a UTF-8 character.
  const content = Buffer.concat(read);
  if (hasTooManyValues(content)) throw invalidResponse();
  return parseReply(content.toString());
}

export function parseReply(text: string): JsonRecord {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (error) {
    throw invalidResponse(error);
  }
  if (!isRecord(value)) throw invalidResponse();
  return value;
}
