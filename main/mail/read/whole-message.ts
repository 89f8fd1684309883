import type { Readable } from 'node:stream';
import { UserError } from '../../../shared/user-error.ts';
import { BEGINNING_BYTES } from '../letter/source-preview.ts';

const INCOMPLETE_MESSAGE = 'Сервер не вернул полное содержимое письма.';

/** Passes the message on and fails if it ends early, so that an incomplete one isn't stored as complete. */
export async function* wholeMessage(
  content: Readable,
  expectedSize: number,
  onComplete: (beginning: Buffer) => Promise<void>,
): AsyncGenerator<Buffer> {
  const beginning: Buffer[] = [];
  let received = 0;
  try {
    for await (const chunk of content as AsyncIterable<Buffer>) {
      if (received < BEGINNING_BYTES) beginning.push(chunk.subarray(0, BEGINNING_BYTES - received));
      received += chunk.length;
      if (received <= expectedSize) yield chunk;
    }
  } catch (error) {
    return incompleteMessage(error);
  }
  if (received !== expectedSize) throw new UnexpectedSize(received);
  await onComplete(Buffer.concat(beginning));
}

export function incompleteMessage(cause?: unknown): never {
  throw new UserError(INCOMPLETE_MESSAGE, { code: 'ARCHIVE_FETCH_INCOMPLETE', cause });
}

/** The letter is complete, but longer or shorter than announced. */
export class UnexpectedSize extends UserError {
  readonly receivedBytes: number;

  constructor(receivedBytes: number) {
    super(INCOMPLETE_MESSAGE, { code: 'ARCHIVE_FETCH_INCOMPLETE' });
    this.receivedBytes = receivedBytes;
  }
}
