/*
 * Turns a table of endpoints into one interface that answers requests. Each route is compiled to a
 * pattern once; a request is then matched, its token and scopes are checked, then its form and the
 * quota, and only after that does the endpoint answer. `MalformedRequest` stands for requests that
 * a correct client never sends, `GoogleRefusal` for errors that the service itself would return.
 * Grants and quota belong to the caller and are shared by all requests.
 */
import { MalformedRequest } from '../stand-ins/forms.ts';
import type { Chapter, Endpoint } from './chapter.ts';
import { selectFields } from './field-mask.ts';
import type { Grant, Grants } from './grants.ts';
import type { Quota } from './quota.ts';
import { GoogleRefusal } from './refusals.ts';

/** One API, chosen by the address of a request. */
export type Interface = {
  /** The address below which its endpoints are. */
  base: string;
  routes: readonly string[];
  /** `path` is the part after the base, without the query. */
  routeOf: (method: string, path: string) => string | undefined;
  answer: (request: Request, body: unknown) => Promise<Response>;
};

type Dependencies<Context> = {
  chapter: Chapter<Context>;
  grants: Grants;
  /** Undefined if no client comes near the limit. */
  quota?: Quota;
  contextOf: (grant: Grant) => Context;
};

/** Finds the endpoint for each request to one API, makes the common checks and answers. */
export function createEndpoints<Context>(dependencies: Dependencies<Context>): Interface {
  const { chapter, grants, quota, contextOf } = dependencies;
  const endpoints = Object.entries(chapter.endpoints).map(([route, endpoint]) => {
    // "GET /labels/{id}" becomes "^GET /labels/(?<id>[^/]+)$". A parameter never spans a slash, so
    // a longer path does not match a shorter route.
    const pattern = new RegExp(`^${route.replaceAll(/\{(\w+)\}/g, '(?<$1>[^/]+)')}$`);
    return { route, pattern, ...endpoint };
  });
  const find = (name: string) => endpoints.find(({ pattern }) => pattern.test(name));

  return {
    base: chapter.base,
    routes: endpoints.map(({ route }) => route),
    routeOf: (method, path) => find(`${method} ${path}`)?.route,

    async answer({ method, url, headers }, body) {
      const { origin, pathname, searchParams: query } = new URL(url);
      // The base is cut off by its length without a comparison, so the caller must pass only
      // requests whose address begins with it.
      const name = `${method} ${(origin + pathname).slice(chapter.base.length)}`;
      const endpoint = find(name);
      if (!endpoint) throw new MalformedRequest('no such endpoint');
      const grant = grants.find(/^Bearer (.+)$/.exec(headers.get('authorization') ?? '')?.[1] ?? '');
      if (!grant) throw new GoogleRefusal(401, 'authError', 'Invalid Credentials');
      // One matching scope is enough. An endpoint's own list replaces that of the chapter and is
      // not added to it.
      if (!(endpoint.scopes ?? chapter.scopes).some((scope) => grant.scopes.includes(scope))) {
        throw new GoogleRefusal(403, 'ACCESS_TOKEN_SCOPE_INSUFFICIENT');
      }
      checkRequest(headers, query, endpoint, body !== undefined);
      // Spent only after the checks, so a refused or malformed request costs nothing. Without a
      // quota the comparison is `undefined === false`, and the request goes on.
      if (quota?.spend(grant.email, endpoint.units ?? 1) === false) {
        throw new GoogleRefusal(403, 'rateLimitExceeded');
      }
      const params: Record<string, string> = {};
      for (const [key, value] of Object.entries(endpoint.pattern.exec(name)?.groups ?? {})) {
        // Decoded only after matching: "anna%40gmail.com" becomes an address, and an encoded slash
        // stays within its parameter.
        params[key] = decodeURIComponent(value);
      }
      // The context is spread last, so a member named like `query` or `body` would replace that of
      // the request.
      const result = await endpoint.answer({ params, query, headers, body, ...contextOf(grant) });
      if (!endpoint.reply) return new Response(null, { status: 204 });
      const fields = query.get('fields');
      return jsonReply(fields === null ? result : selectFields(result, fields, endpoint.reply));
    },
  };
}

/** Google leaves out empty lists. */
function jsonReply(value: unknown): Response {
  // A member for which the function returns undefined is dropped, so `{ items: [] }` is written as
  // `{}`.
  const text = JSON.stringify(value, (_, member) =>
    Array.isArray(member) && member.length === 0 ? undefined : member,
  );
  return new Response(text, { headers: { 'Content-Type': 'application/json; charset=UTF-8' } });
}

function checkRequest(
  headers: Headers,
  query: URLSearchParams,
  { parameters = [], needs = [] }: Pick<Endpoint<never>, 'parameters' | 'needs'>,
  hasBody: boolean,
) {
  const missing = needs.find((name) => !query.has(name));
  if (missing !== undefined) throw new MalformedRequest(`${missing} is missing`);
  // `fields` is accepted everywhere. Any other name in `needs` must also be listed in
  // `parameters`, or the request fails with it as well as without it.
  const unknown = [...query.keys()].find((name) => name !== 'fields' && !parameters.includes(name));
  if (unknown !== undefined) throw new MalformedRequest(`${unknown} is no parameter of this request`);
  const empty = [...query].find(([, value]) => value === '');
  if (empty) throw new MalformedRequest(`${empty[0]} is empty`);
  if (headers.has('cookie')) throw new MalformedRequest('a cookie');
  const hasType = /^(?:application\/json|multipart\/related)/.test(headers.get('content-type') ?? '');
  // The type must be present exactly when there is content, so a type without a body is malformed
  // too.
  if (hasType !== hasBody) throw new MalformedRequest('a content type that does not fit the content');
}
