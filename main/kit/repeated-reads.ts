import { setTimeout as wait } from 'node:timers/promises';
import { isRecord } from '../../shared/records.ts';

/** A busy service mostly answers the same question a moment later. */
const PAUSES_MS = [400, 1_500];
/** Whoever is told to wait longer is better told so. */
const LONGEST_PAUSE_MS = 5_000;

/** A service refuses one request now and then, and would answer it soon. */
export const isPassingTrouble = (error: unknown): boolean => isRecord(error) && error.isPassing === true;

/** Asks again after a short pause, which the service may lengthen. Only for questions: nothing that changes mail. */
export async function repeatRead<Reply>(
  read: () => Promise<Reply>,
  signal: AbortSignal | undefined,
): Promise<Reply> {
  for (const pause of PAUSES_MS) {
    try {
      return await read();
    } catch (error) {
      const { retryAt = 0 } = error as { retryAt?: number };
      const wanted = Math.max(pause, retryAt - Date.now());
      if (!isPassingTrouble(error) || wanted > LONGEST_PAUSE_MS) throw error;
      await wait(wanted, undefined, { signal, ref: false });
    }
  }
  return read();
}

/** When a service wants to be asked again; 0 when it does not say. */
export function retryTime(headers: Headers): number {
  const value = headers.get('retry-after') ?? '';
  const time = /^\d+$/.test(value) ? Date.now() + Number(value) * 1000 : Date.parse(value);
  return Number.isFinite(time) ? time : 0;
}
