import { setImmediate } from 'node:timers/promises';
import { UserError } from '../../shared/user-error.ts';

/**
 * The content of a reply, read no further than the limit allows. `tooLarge` is what the user reads about one above it, and
 * `onData` is called whenever something arrives.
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
  // Leaving the loop cancels what is still to come.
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
    // To join 20 MB at once would keep the whole program waiting.
    await setImmediate();
  }
  return content;
}
