import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { SharedDraftError } from './shared-draft-error.ts';

type Method = 'GET' | 'PUT' | 'POST' | 'PATCH' | 'DELETE';
type RequestOptions = {
  method: Method;
  headers?: Record<string, string>;
  body?: string | Blob;
  /** How much travels, when it may be a lot: a large file takes its time on a slow line. */
  bytes: number;
};

/** Sends a request below the address of the shared drafts. */
export type DraftTransport = (path: string, options: RequestOptions) => Promise<Response>;

const JSON_CONTENT = { 'Content-Type': 'application/json' };

/** The reply of the service, or its refusal as a failure. */
export async function askService(
  transport: DraftTransport,
  method: Method,
  path: string,
  body?: object,
  headers: Record<string, string> = {},
  bytes = body instanceof Blob ? body.size : 0,
): Promise<Response> {
  const response = await transport(path, {
    method,
    bytes,
    headers: { ...(body && JSON_CONTENT), ...headers },
    ...(body && { body: body instanceof Blob ? body : JSON.stringify(body) }),
  });
  if (response.ok) return response;
  const refusal: unknown = await response.json().catch(() => undefined);
  const { error, draft } = isRecord(refusal) ? refusal : {};
  throw new SharedDraftError(typeof error === 'string' ? error : undefined, response.status, draft);
}

export async function readReply(response: Response): Promise<JsonRecord> {
  const reply: unknown = await response.json().catch((error: unknown) => {
    // Perhaps the page of a network that wants a sign-in first.
    throw error instanceof SyntaxError ? new SharedDraftError(undefined, 502) : error;
  });
  return isRecord(reply) ? reply : {};
}
