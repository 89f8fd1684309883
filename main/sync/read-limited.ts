import { UserError } from '../../shared/user-error.ts';
import { readBytes } from '../kit/read-bytes.ts';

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
