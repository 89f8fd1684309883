import { UserError } from '../../shared/user-error.ts';

export const MAX_RESPONSE_BYTES = 2_500_000;

/** The JSON value of a reply, read no further than the limit allows. `onData` is called whenever something arrives. */
export async function readLimited(
  response: Response,
  maxBytes = MAX_RESPONSE_BYTES,
  onData?: () => void,
): Promise<unknown> {
  const content = await readBytes(response, maxBytes, 'Ответ сервера превышает допустимый размер.', onData);
  try {
    return JSON.parse(new TextDecoder().decode(content));
  } catch (cause) {
    throw new UserError('Сервер синхронизации вернул неверный ответ.', { cause });
  }
}

/** `tooLarge` is what the user reads about a reply above the limit. */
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
  return Buffer.concat(chunks, size);
}
