import type { MailAccount } from '../../shared/accounts/account.ts';
import type { JsonRecord } from '../../shared/records.ts';
import type { UserError } from '../../shared/user-error.ts';
import { repeatRead } from '../kit/waiting/repeated-reads.ts';
import { silenceLimit } from '../kit/waiting/silence-limit.ts';
import { invalidResponse, networkFailure, refusalError } from './gmail-errors.ts';
import { readJson, replyPieces } from './gmail-replies.ts';

const ORIGIN = 'https://gmail.googleapis.com';
const MAILBOX = '/gmail/v1/users/me';
const metadataBytes = 1_000_000;
const errorDetailBytes = 16_384;
/** A request fails after this time without data from Gmail. */
const SILENCE_MS = 20_000;

type QueryValue = string | number | boolean;

type GmailRequest<Reply> = {
  method?: 'GET' | 'POST' | 'PATCH' | 'DELETE';
  /** An array becomes one parameter per value. Empty and missing values are left out. */
  query?: Record<string, QueryValue | readonly string[] | null | undefined>;
  body?: object;
  /** Sends the body unchanged to the upload address, which accepts larger ones. */
  isUpload?: boolean;
  maxBytes?: number;
  oversized?: () => UserError;
  silenceMs?: number;
  read?: (pieces: AsyncIterable<Uint8Array>) => Promise<Reply>;
};

/** Sends a request for one mailbox, always with the same access token. Only reads are repeated. */
export type AskGmail = <Reply = JsonRecord>(
  endpoint: string,
  request?: GmailRequest<Reply>,
) => Promise<Reply>;

export type GmailAccess = {
  /** Used instead of requesting a token. */
  accessToken?: string | undefined;
  signal?: AbortSignal | undefined;
};

export type GmailClientDependencies = {
  fetchImpl: typeof fetch;
  getAccessToken(account: MailAccount): Promise<string>;
  rejectAccessToken?(account: MailAccount, token: string): Promise<unknown>;
};

export function createGmailClient(dependencies: GmailClientDependencies) {
  const { fetchImpl, getAccessToken, rejectAccessToken } = dependencies;
  /** Maps a failure to the access token that was refused. */
  const refusedTokens = new WeakMap<object, string>();

  async function send<Reply>(
    token: string,
    signal: AbortSignal | undefined,
    endpoint: string,
    request: GmailRequest<Reply>,
  ): Promise<Reply> {
    const {
      method = 'GET',
      query = {},
      body,
      maxBytes = metadataBytes,
      oversized = invalidResponse,
    } = request;
    const limit = silenceLimit(request.silenceMs ?? SILENCE_MS, signal);
    const { onData } = limit;
    let reply: Response | undefined;
    try {
      const path = `${request.isUpload ? '/upload' : ''}${MAILBOX}${endpoint}`;
      reply = await fetchImpl(`${ORIGIN}${path}${queryText(query)}`, {
        method,
        headers: {
          Authorization: `Bearer ${token}`,
          Accept: 'application/json',
          ...(body && { 'Content-Type': (body instanceof Blob && body.type) || 'application/json' }),
        },
        ...(body && { body: body instanceof Blob ? body : JSON.stringify(body) }),
        redirect: 'error',
        credentials: 'omit',
        cache: 'no-store',
        signal: limit.signal,
      }).catch((error: unknown) => {
        throw networkFailure(
          'Не удалось связаться с Gmail. Проверьте подключение и повторите попытку.',
          error,
        );
      });
      if (!reply.ok) {
        const failure = await refusalOf(reply, onData);
        if (reply.status === 401) refusedTokens.set(failure, token);
        throw failure;
      }
      if (reply.status === 204 || method === 'DELETE') return {} as Reply;
      const read = request.read ?? (readJson as NonNullable<typeof request.read>);
      return await read(replyPieces(reply, { maxBytes, oversized, onData }));
    } catch (error) {
      signal?.throwIfAborted();
      throw error;
    } finally {
      limit.end();
      if (reply && !reply.bodyUsed) await reply.body?.cancel().catch(() => {});
    }
  }

  return {
    /** Begins an operation. All its requests share one access token. */
    async open(account: MailAccount, { accessToken, signal }: GmailAccess = {}): Promise<AskGmail> {
      signal?.throwIfAborted();
      const token = accessToken ?? (await getAccessToken(account));
      return (endpoint, request = {}) => {
        const once = () => send(token, signal, endpoint, request);
        // Gmail refuses single requests now and then. A download of thousands of letters would never end.
        return request.method === undefined || request.method === 'GET' ? repeatRead(once, signal) : once();
      };
    },

    /**
     * Reports the refused token behind a failure. Errors of the report are ignored, because the user sees the
     * original failure.
     */
    async noteAccessFailure(account: MailAccount, failure: unknown): Promise<void> {
      if (typeof failure !== 'object' || failure === null) return;
      const token = refusedTokens.get(failure);
      refusedTokens.delete(failure);
      if (token !== undefined) await rejectAccessToken?.(account, token).catch(() => {});
    },
  };
}

/** Only a 403 has reasons in its body that the user can act on. */
async function refusalOf(reply: Response, onData: () => void): Promise<Error> {
  if (reply.status !== 403) return refusalError(reply, undefined);
  const pieces = replyPieces(reply, { maxBytes: errorDetailBytes, oversized: invalidResponse, onData });
  return refusalError(reply, await readJson(pieces).catch(() => undefined));
}

function queryText(query: NonNullable<GmailRequest<unknown>['query']>): string {
  const parameters = new URLSearchParams();
  for (const [name, value] of Object.entries(query)) {
    for (const item of [value].flat()) {
      if (item !== undefined && item !== null && item !== '') parameters.append(name, String(item));
    }
  }
  const text = parameters.toString();
  return text && `?${text}`;
}
