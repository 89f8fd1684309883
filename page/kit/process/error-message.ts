import { isRecord } from '../../../shared/records.ts';

const TRANSPORT_PREFIX = /^Error invoking remote method '[^']*': (?:Error: )?/;

const UNKNOWN = 'Не удалось выполнить действие. Попробуйте ещё раз.';

/** The text that the user sees for any failure. `otherwise` is used if it has no message. */
export function errorMessage(failure: unknown, otherwise = UNKNOWN): string {
  if (failure instanceof Error) return failure.message.replace(TRANSPORT_PREFIX, '');
  if (isRecord(failure) && failure.name === 'VelmoraDraftError' && typeof failure.message === 'string') {
    return failure.message;
  }
  return otherwise;
}
