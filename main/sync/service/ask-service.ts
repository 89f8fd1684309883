import { isRecord } from '../../../shared/records.ts';
import { retryTime } from '../../kit/waiting/repeated-reads.ts';
import { silenceLimit } from '../../kit/waiting/silence-limit.ts';
import { readLimited } from './read-limited.ts';
import { noteServiceTime } from './service-clock.ts';

export type ServiceRequest = {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** Text and blobs are sent unchanged, everything else as JSON. */
  body?: object | string | undefined;
  headers?: Record<string, string>;
  /** The limit from the first byte sent to the last one read. */
  timeoutMs: number;
  /** Applies the limit only to silence, for answers that may take long to arrive. */
  mayTakeLonger?: boolean;
  signal?: AbortSignal | undefined;
  /** Counts unpacked bytes, because a short compressed reply can hold any number of them. */
  maxBytes: number;
  maxRefusalBytes?: number;
  /** Reads answers that aren't JSON; see `unread` for answers without a body. */
  read?: (response: Response, maxBytes: number, onData?: () => void) => Promise<unknown>;
};

type Exchange = ServiceRequest & { fetchImpl: typeof fetch; address: string; token?: string | undefined };

export type Refusal = {
  ok: false;
  /** 0 if no answer with a status arrived. */
  status: number;
  /** The error code of the service, or an empty text. */
  error: string;
  /** The reason why no answer came or why it can't be read. */
  problem?: unknown;
  /** The time at which the service accepts the next request; 0 if it doesn't say. */
  retryAt: number;
};
export type ServiceReply = { ok: true; value: unknown } | Refusal;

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
    // The abort reason replaces the connection's own wording.
    const problem = limit.signal.aborted ? limit.signal.reason : error;
    return { ok: false, status, error: '', problem, retryAt };
  } finally {
    limit.end();
    if (response && !response.bodyUsed) await response.body?.cancel().catch(() => {});
  }
}

/** For answers whose status says everything. */
export const unread = async () => undefined;
