import { isRecord } from '../../shared/records.ts';
import { retryTime } from '../kit/repeated-reads.ts';
import { silenceLimit } from '../kit/silence-limit.ts';
import { readLimited } from './read-limited.ts';
import { noteServiceTime } from './service-clock.ts';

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

type Exchange = ServiceRequest & { fetchImpl: typeof fetch; address: string; token?: string | undefined };

export type Refusal = {
  ok: false;
  /** 0 when nothing came that says what has become of the request. */
  status: number;
  /** The code that the service gives as its reason; empty when it gives none. */
  error: string;
  /** Why no answer came, or why it can't be read. */
  problem?: unknown;
  /** When the service wants to be asked again; 0 when it does not say. */
  retryAt: number;
};
export type ServiceReply = { ok: true; value: unknown } | Refusal;

/** The one way to the sync service. */
export async function askService(exchange: Exchange): Promise<ServiceReply> {
  const { fetchImpl, address, token, method = 'GET', body, headers, signal } = exchange;
  const { timeoutMs, mayTakeLonger, maxBytes, maxRefusalBytes = 8_192, read = readLimited } = exchange;
  const isReady = typeof body === 'string' || body instanceof Blob;
  const limit = silenceLimit(timeoutMs, signal);
  let response: Response | undefined;
  let status = 0;
  let retryAt = 0;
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
    });
    noteServiceTime(response);
    if (response.status === 204) return { ok: true, value: undefined };
    if (response.ok) {
      return { ok: true, value: await read(response, maxBytes, mayTakeLonger ? limit.onData : undefined) };
    }
    status = response.status;
    retryAt = retryTime(response.headers);
    const refusal = await readLimited(response, maxRefusalBytes);
    const error = isRecord(refusal) && typeof refusal.error === 'string' ? refusal.error : '';
    return { ok: false, status, error, retryAt };
  } catch (error) {
    // However the connection words it.
    const problem = limit.signal.aborted ? limit.signal.reason : error;
    return { ok: false, status, error: '', problem, retryAt };
  } finally {
    limit.end();
    if (response && !response.bodyUsed) await response.body?.cancel().catch(() => {});
  }
}

/** For an answer that says everything with its status. */
export const unread = async () => undefined;
