import { setTimeout as wait } from 'node:timers/promises';
import { isRecord } from '../../../shared/records.ts';

/** A busy service usually answers a moment later. */
const PAUSES_MS = [400, 1_500];
/** If the service asks for a longer wait, the user is told instead. */
const LONGEST_PAUSE_MS = 5_000;

/** Services sometimes refuse a request that they would accept a moment later. */
export const isPassingTrouble = (error: unknown): boolean => isRecord(error) && error.isPassing === true;

/** Repeats a read after a short pause, which the service may extend. Never use it for requests that change mail. */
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

/** The time when the service accepts requests again, or 0 if it gives none. */
export function retryTime(headers: Headers): number {
  const value = headers.get('retry-after') ?? '';
  const time = /^\d+$/.test(value) ? Date.now() + Number(value) * 1000 : Date.parse(value);
  return Number.isFinite(time) ? time : 0;
}
