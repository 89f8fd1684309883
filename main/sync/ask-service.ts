import { isRecord } from '../../shared/records.ts';
import { retryTime } from '../kit/repeated-reads.ts';
import { silenceLimit } from '../kit/silence-limit.ts';
import { readLimited } from './read-limited.ts';

export type ServiceRequest = {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** A text and a blob travel as they are, everything else as JSON. */
  body?: object | string | undefined;
  headers?: Record<string, string>;
  /** From the first byte sent to the last one read. */
  timeoutMs: number;
  /** An answer that keeps arriving is not late: only silence is. */
  mayTakeLonger?: boolean;
  signal?: AbortSignal | undefined;
  /** Counted as the bytes are unpacked: a short reply can hold any number of them. */
  maxBytes: number;
  maxRefusalBytes?: number;
  /** For an answer that is no JSON, or `unread`. */
  read?: (response: Response, maxBytes: number, onData?: () => void) => Promise<unknown>;
};

type Exchange = ServiceRequest & {
  fetchImpl: typeof fetch;
  address: string;
  token?: string | undefined;
  /** Fails when nobody may use the answer any more. Asked after each wait. */
  recheck?: () => unknown;
};

export type ServiceReply = {
  /** 0 when no answer came. */
  status: number;
  ok: boolean;
  value: unknown;
  /** When the service wants to be asked again; 0 when it does not say. */
  retryAt?: number;
  /** Why no answer came, or why it can't be read. */
  problem?: unknown;
};

/** The one way to the sync service. */
export async function askService(exchange: Exchange): Promise<ServiceReply> {
  const { fetchImpl, address, token, recheck = () => {}, method = 'GET', body, headers } = exchange;
  const { timeoutMs, mayTakeLonger, maxBytes, maxRefusalBytes = 8_192, read = readLimited } = exchange;
  const isReady = typeof body === 'string' || body instanceof Blob;
  const limit = silenceLimit(timeoutMs, exchange.signal);
  let response: Response | undefined;
  let problem: unknown;
  const note = (error: unknown) => {
    // However the connection words it.
    problem = limit.signal.aborted ? limit.signal.reason : error;
    return undefined;
  };
  try {
    response = await fetchImpl(address, {
      method,
      headers: {
        ...(token !== undefined && { Authorization: `Bearer ${token}` }),
        ...(body !== undefined && { 'Content-Type': 'application/json' }),
        ...headers,
      },
      ...(body !== undefined && { body: isReady ? body : JSON.stringify(body) }),
      redirect: 'error',
      credentials: 'omit',
      cache: 'no-store',
      signal: limit.signal,
    }).catch(note);
    await recheck();
    if (!response) return { status: 0, ok: false, value: undefined, problem };
    const { ok, status } = response;
    if (status === 204) return { status, ok, value: undefined };
    const onData = mayTakeLonger ? limit.onData : undefined;
    const reading = ok ? read(response, maxBytes, onData) : readLimited(response, maxRefusalBytes);
    const value = await reading.catch(note);
    await recheck();
    return { status, ok, value, retryAt: retryTime(response.headers), problem };
  } finally {
    limit.end();
    if (response && !response.bodyUsed) await response.body?.cancel().catch(() => {});
  }
}

/** For an answer that says everything with its status. */
export const unread = async () => undefined;

/** The code of a refusal, if the service gave one. */
export function codeOf(refusal: unknown): string {
  return isRecord(refusal) && typeof refusal.error === 'string' ? refusal.error : '';
}
