/*
 * Turns the route tables of the chapters into one place that answers HTTP requests. `see` comes
 * first: it finds the route and reads the body, which a request gives out only once. `answer`
 * works from that record, checks session and headers, and runs the endpoint. Refusals become JSON
 * replies, and malformed requests are also collected in `malformed`; other errors go on to the
 * caller.
 */
import { MalformedRequest, Refusal } from '../stand-ins/forms.ts';
import type { Chapter, OpenCall } from './chapter.ts';
import type { Users } from './users.ts';

const MAIL_PATH = '/v1/mail-connections';

export type SeenRequest = {
  route: string;
  path: string;
  headers: Record<string, string>;
  body: unknown;
  /** Undefined until the request has been carried out, and if a play prevented that. */
  status?: number;
};

/** Clients send the same content type to these paths, with or without content. */
const ACCOUNT_PATH = /^\/v1\/(?:auth|session|devices|account|vault|announcements|mail-connections)\b/;

/** Finds the endpoint for each request, makes the common checks and answers. */
export function createEndpoints(chapters: readonly Chapter[], { findSession }: Pick<Users, 'findSession'>) {
  // The order counts: `see` takes the first pattern that matches, so an earlier placeholder can
  // hide a later fixed path.
  const endpoints = chapters.flatMap(listEndpoints);
  const malformed: string[] = [];

  function sessionOf(headers: Headers) {
    const [, token = ''] = /^Bearer (.+)$/.exec(headers.get('authorization') ?? '') ?? [];
    const session = findSession(token);
    if (!session) throw new Refusal(401, 'session_invalid');
    return session;
  }

  return {
    /** Requests that no correct client sends. */
    malformed,
    routes: new Set(endpoints.map(({ route }) => route)),

    async see(request: Request): Promise<SeenRequest> {
      const { pathname, search } = new URL(request.url);
      const name = `${request.method} ${pathname}`;
      // Without a match the request's own name serves as the route, for which `answer` finds no
      // endpoint and replies with a 404.
      const route = endpoints.find(({ pattern }) => pattern.test(name))?.route ?? name;
      const headers = Object.fromEntries(request.headers);
      return { route, path: pathname + search, headers, body: await readBody(request) };
    },

    async answer({ method, url, headers }: Request, seen: SeenRequest): Promise<Response> {
      const endpoint = endpoints.find(({ route }) => route === seen.route);
      const { pathname, searchParams: query } = new URL(url);
      // The values come from the undecoded path, so percent-encoded characters stay encoded.
      const params = { ...endpoint?.pattern.exec(`${method} ${pathname}`)?.groups };
      const call: OpenCall = { params, query, headers, body: seen.body };
      try {
        if (!endpoint) throw new Refusal(404, 'not_found');
        // The session is checked before the headers, so a request with an ended session gets a 401
        // and isn't listed as malformed, whatever its other headers are.
        const session = endpoint.isOpen ? undefined : sessionOf(headers);
        checkHeaders(pathname, call, endpoint.isOpen);
        return replyWith(await endpoint.answer({ ...call, session, user: session?.user }));
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        const { status, reply } = error;
        if (!(error instanceof MalformedRequest)) return Response.json(reply, { status });
        // The exact reason is kept for the tests; the client gets only the chapter's code.
        malformed.push(`${seen.route}: ${error.message}`);
        return Response.json({ error: endpoint?.malformedCode ?? 'invalid_request' }, { status });
      }
    },
  };
}

function listEndpoints({ open = {}, signedIn = {}, malformedCode }: Chapter) {
  return Object.entries({ ...open, ...signedIn }).map(([route, answer]) => ({
    route,
    pattern: new RegExp(`^${route.replaceAll(/\{(\w+)\}/g, '(?<$1>[^/]+)')}$`),
    isOpen: Object.hasOwn(open, route),
    // The caller has already checked the session if the endpoint needs one.
    answer: answer as (call: object) => unknown,
    malformedCode,
  }));
}

function replyWith(result: unknown): Response {
  if (result instanceof Response) return result;
  // An endpoint that returns nothing gives a 204, while `null` would be sent as JSON.
  return result === undefined ? new Response(null, { status: 204 }) : Response.json(result);
}

async function readBody(request: Request): Promise<unknown> {
  const bytes = Buffer.from(await request.arrayBuffer());
  if (bytes.length === 0) return undefined;
  // The comparison is exact: with an added charset the body stays raw bytes. Invalid JSON stays
  // bytes too, so that `see` can still record the request.
  if (request.headers.get('content-type') !== 'application/json') return bytes;
  try {
    return JSON.parse(bytes.toString());
  } catch {
    return bytes;
  }
}

function checkHeaders(path: string, { headers, body }: OpenCall, isOpen: boolean) {
  if (isOpen && headers.has('authorization')) throw new MalformedRequest('a token that nobody asked for');
  if (headers.has('cookie')) throw new MalformedRequest('a cookie');
  const isJson = headers.get('content-type') === 'application/json';
  // `/v1/account/data-key` counts as an account path, but `/v1/accounts` doesn't, as `\b` needs
  // the word to end there.
  const isAccount = ACCOUNT_PATH.test(path);
  if (isAccount && !isJson) throw new MalformedRequest('no content type');
  if (path.startsWith(MAIL_PATH) && headers.get('x-velmora-mail-methods') !== '1') {
    throw new MalformedRequest('a client that knows no ways to sign in');
  }
  // Outside the account paths, a JSON content type is allowed only with content; a GET without a
  // body must leave it out.
  if (!isAccount && isJson && body === undefined) {
    throw new MalformedRequest('a content type without content');
  }
}
