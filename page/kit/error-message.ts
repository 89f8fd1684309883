/*
 * Uses the message of an `Error` or a `VelmoraDraftError` record, and a general text for anything
 * else.
 */
import { isRecord } from '../../shared/records.ts';

/**
 * Electron puts this before errors that come through `ipcRenderer.invoke`.
 */
const TRANSPORT_PREFIX = /^Error invoking remote method '[^']*': (?:Error: )?/;

/** The one text the user sees for any failure. */
export function errorMessage(failure: unknown): string {
  if (failure instanceof Error) return failure.message.replace(TRANSPORT_PREFIX, '');
  if (isRecord(failure) && failure.name === 'VelmoraDraftError' && typeof failure.message === 'string') {
    return failure.message;
  }
  return 'Не удалось выполнить действие. Попробуйте ещё раз.';
}
