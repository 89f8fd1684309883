import { MalformedRequest } from '../stand-ins/forms.ts';
import type { Chapter } from './chapter.ts';
import { selectFields } from './field-mask.ts';
import type { Grant, Grants } from './grants.ts';
import type { Quota } from './quota.ts';
import { errorBody, GoogleRefusal } from './refusals.ts';

export type SeenRequest = {
  /** "GET /messages/{id}" */
  route: string;
  /** With the query. */
  path: string;
  body: unknown;
  /** Absent until the request has been carried out, and when a play kept it from being so. */
  status?: number;
};

type Dependencies<Context> = {
  chapter: Chapter<Context>;
  grants: Grants;
  quota: Quota;
  contextOf: (grant: Grant) => Context;
};

/** Finds the endpoint of each request of one interface, checks what all have in common, and answers. */
export function createEndpoints<Context>({ chapter, grants, quota, contextOf }: Dependencies<Context>) {
  const { pathname: base, origin } = new URL(chapter.base);
  const endpoints = Object.entries(chapter.endpoints).map(([route, endpoint]) => {
    const pattern = new RegExp(`^${route.replaceAll(/\{(\w+)\}/g, '(?<$1>[^/]+)')}$`);
    return { route, pattern, ...endpoint };
  });
  const find = (method: string, path: string) =>
    endpoints.find(({ pattern }) => pattern.test(`${method} ${path.slice(base.length)}`));

  async function carryOut({ method, url, headers }: Request, body: unknown): Promise<Response> {
    const { pathname, searchParams: query } = new URL(url);
    const endpoint = find(method, pathname);
    if (!endpoint) throw new MalformedRequest('no such endpoint');
    const grant = grants.find(/^Bearer (.+)$/.exec(headers.get('authorization') ?? '')?.[1] ?? '');
    if (!grant) throw new GoogleRefusal(401, 'authError', 'Invalid Credentials');
    if (!grant.scopes.includes(chapter.scope)) {
      throw new GoogleRefusal(403, 'ACCESS_TOKEN_SCOPE_INSUFFICIENT');
    }
    checkRequest(headers, query, { parameters: endpoint.parameters, hasBody: body !== undefined });
    if (!quota.spend(grant.email, endpoint.units ?? 1)) throw new GoogleRefusal(403, 'rateLimitExceeded');
    const params = { ...endpoint.pattern.exec(`${method} ${pathname.slice(base.length)}`)?.groups };
    const result = await endpoint.answer({ params, query, body, ...contextOf(grant) });
    if (!endpoint.reply) return new Response(null, { status: 204 });
    const fields = query.get('fields');
    return jsonReply(fields === null ? result : selectFields(result, fields, endpoint.reply));
  }

  return {
    origin,
    routes: endpoints.map(({ route }) => route),

    async see(request: Request): Promise<SeenRequest> {
      const { pathname, search } = new URL(request.url);
      const route = find(request.method, pathname)?.route ?? `${request.method} ${pathname}`;
      return { route, path: pathname.slice(base.length) + search, body: await readBody(request) };
    },

    /** `onMalformed` is told of what no correct client sends. */
    async answer(request: Request, { body }: SeenRequest, onMalformed: (reason: string) => void) {
      try {
        return await carryOut(request, body);
      } catch (error) {
        if (error instanceof MalformedRequest) {
          onMalformed(error.message);
          return Response.json(errorBody(400, 'badRequest', error.message), { status: 400 });
        }
        if (!(error instanceof GoogleRefusal)) throw error;
        const { status, reason, message } = error;
        return Response.json(errorBody(status, reason, message), { status });
      }
    },
  };
}

/** Google leaves empty lists out. */
function jsonReply(value: unknown): Response {
  const text = JSON.stringify(value, (_, member) =>
    Array.isArray(member) && member.length === 0 ? undefined : member,
  );
  return new Response(text, { headers: { 'Content-Type': 'application/json; charset=UTF-8' } });
}

async function readBody(request: Request): Promise<unknown> {
  const text = await request.text();
  if (text === '') return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

type Expected = { parameters: readonly string[] | undefined; hasBody: boolean };

function checkRequest(headers: Headers, query: URLSearchParams, { parameters = [], hasBody }: Expected) {
  const unknown = [...query.keys()].find((name) => name !== 'fields' && !parameters.includes(name));
  if (unknown !== undefined) throw new MalformedRequest(`${unknown} is no parameter of this request`);
  const empty = [...query].find(([, value]) => value === '');
  if (empty) throw new MalformedRequest(`${empty[0]} is empty`);
  if (headers.get('accept') !== 'application/json') throw new MalformedRequest('no JSON is accepted');
  if (headers.has('cookie')) throw new MalformedRequest('a cookie');
  const isJson = headers.get('content-type')?.startsWith('application/json') ?? false;
  if (isJson !== hasBody) throw new MalformedRequest('a content type that does not fit the content');
}
