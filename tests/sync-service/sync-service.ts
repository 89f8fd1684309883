import { type Announcement, announcementsChapter } from './announcements.ts';
import type { Chapter } from './chapter.ts';
import { dataKeyChapter } from './data-key.ts';
import { MalformedRequest, Refusal } from './forms.ts';
import { held, networkFailure, type Play } from './plays.ts';
import { serverCopyChapter } from './server-copy.ts';
import { signInChapter } from './sign-in.ts';
import { createUsers } from './users.ts';
import { workspaceDocumentChapter } from './workspace-document.ts';

/*
 * Stands in for the sync service, as strict as it is, in memory:
 *
 *   const service = createSyncService();
 *   createSomething({ fetch: service.fetch, syncOrigin: service.origin });
 *
 * People: a client registers them, or `service.addUser({ email, credential })`. A session for a client that needs
 * one: `service.openSession(service.user(email))`. What is stored: `serverCopy(user)`, `workspaceDocument(user)`,
 * `keyState(user)` and so on, from the file of that chapter.
 *
 * What goes wrong (`plays.ts`), for the next request of a route or for all that follow:
 *
 *   service.next('PUT /v1/vault', lost);                         done, reply lost
 *   service.next('PUT /v1/workspace', refused(409));             not done
 *   service.next('GET /v1/vault', altered({ revision: -1 }));    done, another reply
 *   const late = service.hold('GET /v1/vault');  await late.done;  late.release();
 *   const restore = service.always('GET /v1/devices', refused(404));
 *
 * Time: `service.advance(ms)`, `service.endSessions(user)`, `service.resetData(user)`.
 * `service.requests` is all that the service was told; `service.malformed` what no correct client sends, so
 * `expect(service.malformed).toEqual([])` is a good last line of a test.
 */
type Options = {
  origin?: string;
  /** An older service doesn't keep data keys, or tells nothing of a reset. */
  managedDataKeys?: boolean;
  dataGenerations?: boolean;
  webOrigin?: string;
};

export type SeenRequest = {
  route: string;
  path: string;
  headers: Record<string, string>;
  body: unknown;
  /** Absent until the request has been carried out, and when a play kept it from being so. */
  status?: number;
};

/** Requests of the account, whose client sends the same content type whether there is content or not. */
const ACCOUNT_PATH = /^\/v1\/(?:auth|session|devices|account|vault|announcements)\b/;

export function createSyncService({
  origin = 'https://sync.test',
  managedDataKeys = true,
  dataGenerations = true,
  webOrigin = 'https://web.sync.test',
}: Options = {}) {
  let ahead = 0;
  const now = () => Date.now() + ahead;
  const users = createUsers(now);
  const announcements: Announcement[] = [];
  const features = { managedDataKeys, dataGenerations, webOrigin };
  const endpoints = listEndpoints([
    signInChapter({ users, features }),
    dataKeyChapter(features),
    serverCopyChapter,
    workspaceDocumentChapter,
    announcementsChapter(announcements),
  ]);
  const requests: SeenRequest[] = [];
  const malformed: string[] = [];
  const nextPlays = new Map<string, Play[]>();
  const lastingPlays = new Map<string, Play>();

  function sessionOf(headers: Headers) {
    const [, token = ''] = /^Bearer (.+)$/.exec(headers.get('authorization') ?? '') ?? [];
    const session = users.findSession(token);
    if (!session) throw new Refusal(401, 'session_invalid');
    return session;
  }

  async function carryOut(request: Request, url: URL, seen: SeenRequest): Promise<Response> {
    const { headers } = request;
    const endpoint = endpoints.find(({ route }) => route === seen.route);
    try {
      if (!endpoint) throw new Refusal(404, 'not_found');
      const call = {
        params: endpoint.params(url.pathname),
        query: url.searchParams,
        headers,
        body: seen.body,
      };
      let result: unknown;
      if (endpoint.open) {
        if (headers.has('authorization')) throw new MalformedRequest('a token that nobody asked for');
        checkHeaders(url.pathname, call);
        result = await endpoint.open(call);
      } else {
        const session = sessionOf(headers);
        checkHeaders(url.pathname, call);
        result = await endpoint.signedIn?.({ ...call, session, user: session.user });
      }
      if (result instanceof Response) return result;
      return result === undefined ? new Response(null, { status: 204 }) : Response.json(result);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      if (error instanceof MalformedRequest) malformed.push(`${seen.route}: ${error.message}`);
      return Response.json(error.reply, { status: error.status });
    }
  }

  async function answer(request: Request): Promise<Response> {
    const url = new URL(request.url);
    if (url.origin !== origin) throw networkFailure('ENOTFOUND');
    const name = `${request.method} ${url.pathname}`;
    const route = endpoints.find(({ pattern }) => pattern.test(name))?.route ?? name;
    const headers = Object.fromEntries(request.headers);
    const seen: SeenRequest = {
      route,
      path: url.pathname + url.search,
      headers,
      body: await readBody(request),
    };
    requests.push(seen);
    const play = nextPlays.get(route)?.shift() ?? lastingPlays.get(route) ?? ((ordinary) => ordinary());
    return play(async () => {
      const reply = await carryOut(request, url, seen);
      seen.status = reply.status;
      return reply;
    });
  }

  function requireRoute(route: string) {
    if (!endpoints.some((endpoint) => endpoint.route === route)) throw new Error(`No such route: ${route}`);
  }

  const service = {
    ...users,
    origin,
    announcements,
    requests,
    malformed,

    async fetch(input: string | URL | Request, options?: RequestInit): Promise<Response> {
      const request = new Request(input, options);
      const { signal } = request;
      signal.throwIfAborted();
      const aborted = Promise.withResolvers<never>();
      const onAbort = () => aborted.reject(signal.reason);
      signal.addEventListener('abort', onAbort);
      try {
        const reply = await Promise.race([answer(request), aborted.promise]);
        const isRedirect = reply.status >= 300 && reply.status < 400;
        if (isRedirect && request.redirect === 'error') throw networkFailure('unexpected redirect');
        if (isRedirect && request.redirect === 'follow') {
          return await service.fetch(new URL(reply.headers.get('location') ?? '', request.url), options);
        }
        // A deadline also ends a reply that is still being read.
        const body = reply.body?.pipeThrough(new TransformStream(), { signal }) ?? null;
        return new Response(body, reply);
      } finally {
        signal.removeEventListener('abort', onAbort);
      }
    },

    next(route: string, play: Play) {
      requireRoute(route);
      nextPlays.set(route, [...(nextPlays.get(route) ?? []), play]);
    },
    /** Until the returned function is called. */
    always(route: string, play: Play) {
      requireRoute(route);
      lastingPlays.set(route, play);
      return () => lastingPlays.delete(route);
    },
    /** The next request is carried out, and its reply held back until `release()`. */
    hold(route: string) {
      const { play, done, release } = held();
      service.next(route, play);
      return { done, release };
    },
    advance(milliseconds: number) {
      ahead += milliseconds;
    },
  };
  return service;
}
export type SyncService = ReturnType<typeof createSyncService>;

function listEndpoints(chapters: Chapter[]) {
  const endpoint = (route: string) => {
    const pattern = new RegExp(`^${route.replaceAll(/\{(\w+)\}/g, '(?<$1>[^/]+)')}$`);
    const params = (path: string) => {
      const [method] = route.split(' ');
      return { ...pattern.exec(`${method} ${path}`)?.groups };
    };
    return { route, pattern, params };
  };
  return chapters.flatMap(({ open = {}, signedIn = {} }) => [
    ...Object.entries(open).map(([route, answer]) => ({
      ...endpoint(route),
      open: answer,
      signedIn: undefined,
    })),
    ...Object.entries(signedIn).map(([route, answer]) => {
      return { ...endpoint(route), open: undefined, signedIn: answer };
    }),
  ]);
}

async function readBody(request: Request): Promise<unknown> {
  const bytes = Buffer.from(await request.arrayBuffer());
  if (bytes.length === 0) return undefined;
  if (request.headers.get('content-type') !== 'application/json') return bytes;
  try {
    return JSON.parse(bytes.toString());
  } catch {
    return bytes;
  }
}

function checkHeaders(path: string, { headers, body }: { headers: Headers; body: unknown }) {
  if (headers.has('cookie')) throw new MalformedRequest('a cookie');
  const isJson = headers.get('content-type') === 'application/json';
  if (ACCOUNT_PATH.test(path) && !isJson) throw new MalformedRequest('no content type');
  if (!ACCOUNT_PATH.test(path) && isJson && body === undefined) {
    throw new MalformedRequest('a content type without content');
  }
}
