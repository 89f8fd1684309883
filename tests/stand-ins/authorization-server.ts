import { createHash, randomUUID } from 'node:crypto';
import { createServer } from 'node:http';
import { text } from 'node:stream/consumers';
import { serveLocally } from '../serve-locally.ts';

type Reply = { status?: number; location?: string; body?: object };
type IssuedCode = { challenge: string | null; redirectUri: string | null; clientId: string | null };

/**
 * Stands in for the sign-in servers of Google, Yandex and Microsoft, on the loopback address and as strict as they
 * are: a code works once and only with its PKCE verifier, and a refresh token only until it is revoked or replaced.
 * Give `fetch` and `openBrowser` to the tested service; both reach this server, whatever address they get.
 */
export async function startAuthorizationServer() {
  const codes = new Map<string, IssuedCode>();
  const refreshTokens = new Set<string>();
  const behaviour = {
    /** The user's action in the browser: "leave" closes the window without an answer. */
    user: 'allow' as 'allow' | 'deny' | 'leave',
    /** Members that replace those of a token reply, such as `{ expires_in: 10 }`. */
    tokenReply: {} as object,
    /** If set, the answer to every token request. */
    tokenFailure: undefined as Reply | undefined,
    profile: { email: 'anna@gmail.com', verified_email: true, default_email: 'anna@yandex.ru' } as object,
    /** The addresses that were opened in the browser. */
    authorizations: [] as URL[],
    tokenRequests: [] as Record<string, string>[],
    /** The pages that the browser showed after each redirect. */
    pages: [] as string[],
  };

  function authorize(query: URLSearchParams): Reply {
    const redirect = new URL(query.get('redirect_uri') ?? '');
    const state = query.get('state') ?? '';
    if (query.get('code_challenge_method') !== 'S256' || query.get('response_type') !== 'code') {
      redirect.search = new URLSearchParams({ error: 'invalid_request', state }).toString();
    } else if (behaviour.user === 'deny') {
      redirect.search = new URLSearchParams({ error: 'access_denied', state }).toString();
    } else {
      const code = randomUUID();
      codes.set(code, {
        challenge: query.get('code_challenge'),
        redirectUri: query.get('redirect_uri'),
        clientId: query.get('client_id'),
      });
      redirect.search = new URLSearchParams({ code, state }).toString();
    }
    return { status: 302, location: redirect.href };
  }

  function issueTokens(fields: URLSearchParams): Reply {
    behaviour.tokenRequests.push(Object.fromEntries(fields));
    if (behaviour.tokenFailure) return behaviour.tokenFailure;
    const accepted =
      fields.get('grant_type') === 'refresh_token'
        ? refreshTokens.delete(fields.get('refresh_token') ?? '')
        : takeCode(fields);
    if (!accepted) return { status: 400, body: { error: 'invalid_grant' } };
    const refreshToken = `refresh-${randomUUID()}`;
    refreshTokens.add(refreshToken);
    const reply = { token_type: 'Bearer', access_token: `access-${randomUUID()}`, expires_in: 3600 };
    return { body: { ...reply, refresh_token: refreshToken, ...behaviour.tokenReply } };
  }

  function takeCode(fields: URLSearchParams): boolean {
    const code = fields.get('code') ?? '';
    const issued = codes.get(code);
    codes.delete(code);
    const challenge = createHash('sha256')
      .update(fields.get('code_verifier') ?? '')
      .digest('base64url');
    const redirectUri = fields.get('redirect_uri') ?? issued?.redirectUri;
    return (
      issued?.challenge === challenge &&
      issued.clientId === fields.get('client_id') &&
      issued.redirectUri === redirectUri
    );
  }

  const server = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '', 'http://server');
    const body = new URLSearchParams(await text(request));
    let reply: Reply = { body: behaviour.profile };
    if (/auth(?:orize)?$/.test(pathname)) reply = authorize(searchParams);
    if (pathname.endsWith('/token')) reply = issueTokens(body);
    response.writeHead(reply.status ?? 200, reply.location ? { Location: reply.location } : {});
    response.end(JSON.stringify(reply.body ?? {}));
  });
  const { port, close } = await serveLocally(server);
  const here = (address: string | URL) => {
    const { pathname, search } = new URL(address);
    return `http://127.0.0.1:${port}${pathname}${search}`;
  };

  return Object.assign(behaviour, {
    fetch: ((address: string, options?: RequestInit) => fetch(here(address), options)) as typeof fetch,

    async openBrowser(address: string) {
      behaviour.authorizations.push(new URL(address));
      if (behaviour.user === 'leave') return;
      const answer = await fetch(here(address), { redirect: 'manual' });
      const page = await fetch(answer.headers.get('location') ?? '');
      behaviour.pages.push(await page.text());
    },

    /** Revokes all refresh tokens, as the user can in the provider's settings. */
    revokeAll() {
      refreshTokens.clear();
    },
    allow(refreshToken: string) {
      refreshTokens.add(refreshToken);
    },
    close,
    [Symbol.asyncDispose]: close,
  });
}
export type AuthorizationServer = Awaited<ReturnType<typeof startAuthorizationServer>>;
