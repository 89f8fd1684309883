import { isRecord } from '../../../shared/records.ts';
import { readBytes } from '../../kit/files/read-bytes.ts';
import { tokenValue } from '../sign-in-servers.ts';

export type OAuthGrant = {
  accessToken: string;
  refreshToken?: string;
  /** Unix time in milliseconds. */
  expiresAt: number;
};

export const TOKEN_REQUEST_TIMEOUT_MS = 20_000;
const MAX_REPLY_BYTES = 128_000;

/** Reads the JSON of a token reply, whatever its HTTP status. */
export async function readResponse(response: Response): Promise<unknown> {
  return JSON.parse((await readBytes(response, MAX_REPLY_BYTES, 'Ответ слишком большой.')).toString());
}

export async function postForm(
  request: typeof fetch,
  url: string,
  fields: Record<string, string>,
  signal: AbortSignal = AbortSignal.timeout(TOKEN_REQUEST_TIMEOUT_MS),
): Promise<Response> {
  return request(url, {
    method: 'POST',
    redirect: 'error',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded', 'Cache-Control': 'no-store' },
    body: new URLSearchParams(fields).toString(),
    signal,
  });
}

/** The grant in a token reply; undefined if any part is missing or invalid. */
export function readGrant(reply: unknown, longestLifeSeconds: number): OAuthGrant | undefined {
  if (!isRecord(reply)) return undefined;
  const { token_type: type, access_token: accessToken, refresh_token: refreshToken } = reply;
  const seconds = typeof reply.expires_in === 'string' ? Number(reply.expires_in) : reply.expires_in;
  const complete =
    typeof type === 'string' &&
    type.toLowerCase() === 'bearer' &&
    tokenValue(accessToken) &&
    typeof seconds === 'number' &&
    Number.isFinite(seconds) &&
    seconds > 0;
  if (!complete) return undefined;
  const end = Date.now() + Math.min(seconds, longestLifeSeconds) * 1000;
  const grant = { accessToken, expiresAt: Math.trunc(Math.min(end, Number.MAX_SAFE_INTEGER)) };
  if (refreshToken === undefined) return grant;
  return tokenValue(refreshToken) ? { ...grant, refreshToken } : undefined;
}

/** The provider no longer accepts the refresh token, so the user has to sign in again. */
export class RefusedGrant extends Error {}

export function isRefusedGrant(reply: unknown): boolean {
  return isRecord(reply) && (reply.error === 'invalid_grant' || reply.error === 'interaction_required');
}
