import { UserError } from '../../shared/user-error.ts';

const MAX_RESPONSE_BYTES = 2_500_000;

/** The JSON value of a reply, read no further than the limit allows. */
export async function readLimited(response: Response, maxBytes = MAX_RESPONSE_BYTES): Promise<unknown> {
  const tooLarge = () => new UserError('Ответ сервера превышает допустимый размер.');
  if (Number(response.headers.get('content-length')) > maxBytes) {
    await response.body?.cancel();
    throw tooLarge();
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop cancels what is still to come.
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > maxBytes) throw tooLarge();
    chunks.push(chunk);
  }
  try {
    return JSON.parse(new TextDecoder().decode(Buffer.concat(chunks, size)));
  } catch (cause) {
    throw new UserError('Сервер синхронизации вернул неверный ответ.', { cause });
  }
}
