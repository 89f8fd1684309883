import { setImmediate } from 'node:timers/promises';
import { UserError } from '../../../shared/user-error.ts';

/**
 * Reads the body of a response up to a size limit. `tooLarge` creates the error above it, and `onData` is called for
 * each part.
 */
export async function readBytes(
  response: Response,
  maxBytes: number,
  tooLarge: string,
  onData = () => {},
): Promise<Buffer> {
  if (Number(response.headers.get('content-length')) > maxBytes) {
    await response.body?.cancel();
    throw new UserError(tooLarge);
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop cancels the rest of the response.
  for await (const chunk of response.body ?? []) {
    onData();
    size += chunk.length;
    if (size > maxBytes) throw new UserError(tooLarge);
    chunks.push(chunk);
  }
  const content = Buffer.allocUnsafe(size);
  let end = 0;
  for (const chunk of chunks) {
    content.set(chunk, end);
    end += chunk.length;
    // Joining 20 MB in one step would block the program.
    await setImmediate();
  }
  return content;
}
