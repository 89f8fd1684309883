import { UserError } from '../../../shared/user-error.ts';
import { readBytes } from '../../kit/files/read-bytes.ts';
import { hasTooManyValues } from '../../kit/input/json-values.ts';

export const MAX_RESPONSE_BYTES = 2_500_000;
const TOO_LARGE = 'Ответ сервера превышает допустимый размер.';

/** Reads the JSON of a reply up to the limit. `onData` is called for each chunk. */
export async function readLimited(
  response: Response,
  maxBytes = MAX_RESPONSE_BYTES,
  onData?: () => void,
): Promise<unknown> {
  const content = await readBytes(response, maxBytes, TOO_LARGE, onData);
  if (hasTooManyValues(content)) throw new UserError(TOO_LARGE);
  try {
    return JSON.parse(new TextDecoder().decode(content));
  } catch (cause) {
    throw new UserError('Сервер синхронизации вернул неверный ответ.', { cause });
  }
}
