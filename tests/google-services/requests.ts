import { MalformedRequest } from '../stand-ins/forms.ts';
import { createPlays, networkFailure } from '../stand-ins/plays.ts';
import type { Interface } from './endpoints.ts';
import { errorBody, GoogleRefusal } from './refusals.ts';

type SeenRequest = {
  /** "GET /messages/{id}" */
  route: string;
  /** The path below the API's base address, with the query. */
  path: string;
  body: unknown;
  /** Undefined until the request has been carried out, and if a play prevented that. */
  status?: number;
};

/** Passes each request to its API and records it. `malformed` collects requests that no correct client sends. */
export function createRequests(interfaces: readonly Interface[], malformed: string[]) {
  const { playOf, ...plays } = createPlays(new Set(interfaces.flatMap(({ routes }) => routes)));
  const requests: SeenRequest[] = [];

  return {
    plays,
    requests,

    async answer(request: Request): Promise<Response> {
      const asked = interfaces.find(({ base }) => request.url.startsWith(`${base}/`));
      if (!asked) throw networkFailure('ENOTFOUND');
      const path = request.url.slice(asked.base.length);
      const name = path.replace(/\?.*/, '');
      const route = asked.routeOf(request.method, name) ?? `${request.method} ${name}`;
      const seen: SeenRequest = { route, path, body: await readBody(request) };
      requests.push(seen);

      return playOf(route)(async () => {
        const reply = await asked.answer(request, seen.body).catch((error: unknown) => {
          if (error instanceof MalformedRequest) malformed.push(`${route}: ${error.message}`);
          return refusal(error);
        });
        seen.status = reply.status;
        return reply;
      }, path);
    },

    /** Counts requests by route, and for letters also by format: `{ 'GET /history': 1, 'GET /messages/{id} raw': 7 }`. */
    countRequests(): Record<string, number> {
      const counts: Record<string, number> = {};
      for (const { route, path } of requests.splice(0)) {
        const kind = [route, ...(/[?&]format=(\w+)/.exec(path)?.slice(1) ?? [])].join(' ');
        counts[kind] = (counts[kind] ?? 0) + 1;
      }
      return counts;
    },
  };
}

function refusal(error: unknown): Response {
  if (error instanceof MalformedRequest) {
    return Response.json(errorBody(400, 'badRequest', error.message), { status: 400 });
  }
  if (!(error instanceof GoogleRefusal)) throw error;
  const { status, reason, message } = error;
  return Response.json(errorBody(status, reason, message), { status });
}

async function readBody(request: Request): Promise<unknown> {
  const bytes = Buffer.from(await request.arrayBuffer());
  if (bytes.length === 0) return undefined;
  if (request.headers.get('content-type')?.startsWith('multipart/')) return bytes;
  const text = bytes.toString();
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
