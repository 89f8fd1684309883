import { Readable } from 'node:stream';
import { setImmediate } from 'node:timers/promises';

/**
 * Replaces the usual answer to one request. `answer` lets the service carry out the request; `path` is the requested
 * path with the query.
 */
export type Play = (answer: () => Promise<Response>, path: string) => Response | Promise<Response>;

/** Returns the error of `fetch` for a failed connection, with the network's code as its cause. */
export function networkFailure(code: string): TypeError {
  return new TypeError('fetch failed', { cause: Object.assign(new Error(code), { code }) });
}

/** Returns this answer without carrying out the request. A string is sent as it is, everything else as JSON. */
export function refused(status: number, body: unknown = {}, headers: Record<string, string> = {}): Play {
  const isText = typeof body === 'string';
  const type = isText ? 'text/plain' : 'application/json';
  const text = isText ? body : JSON.stringify(body);
  return () =>
    new Response(status === 204 ? null : text, { status, headers: { 'Content-Type': type, ...headers } });
}

/** Fails as if the service could not be reached. */
export function unreachable(code = 'ECONNREFUSED'): Play {
  return () => Promise.reject(networkFailure(code));
}

/** Carries out the request, but loses the reply. */
export const lost: Play = async (answer) => {
  await answer();
  throw networkFailure('ECONNRESET');
};

/** Carries out the request and replaces these members of the reply. */
export function altered(members: object): Play {
  return async (answer) => {
    const reply = await answer();
    return Response.json({ ...((await reply.json()) as object), ...members }, { status: reply.status });
  };
}

/** Answers the request played with `record` normally, and gives the same reply to the one played with `replay`. */
export function repeated() {
  let first: unknown;
  const record: Play = async (answer) => {
    const reply = await answer();
    first = await reply.clone().json();
    return reply;
  };
  return { record, replay: (() => Response.json(first)) satisfies Play };
}

/** Carries out the request and sends the reply in twelve pieces, with a pause after each. */
export function inPieces(pause: () => void): Play {
  return async (answer) => {
    const bytes = new Uint8Array(await (await answer()).arrayBuffer());
    const size = Math.ceil(bytes.length / 12);
    async function* slowly() {
      for (let at = 0; at < bytes.length; at += size) {
        yield bytes.subarray(at, at + size);
        await setImmediate();
        pause();
      }
    }
    return new Response(Readable.toWeb(Readable.from(slowly())) as ReadableStream);
  };
}

/** Carries out the request and holds back the reply until `release()`. `done` resolves when it is held. */
export function held() {
  const { promise: done, resolve: onDone } = Promise.withResolvers<void>();
  const { promise: released, resolve: release } = Promise.withResolvers<void>();
  const play: Play = async (answer) => {
    const reply = await answer();
    onDone();
    await released;
    return reply;
  };
  return { play, done, release };
}

/** Plays the next of these troubles for one request in `every`; the others are answered normally. */
export function nowAndThen(every: number, troubles: readonly Play[]): Play {
  let count = 0;
  return (answer, path) => {
    count += 1;
    const trouble = count % every === 0 ? troubles[(count / every) % troubles.length] : undefined;
    return trouble ? trouble(answer, path) : answer();
  };
}

/** Plays only for requests whose path and query contain all these texts; the others are answered normally. */
export function onlyFor(texts: readonly string[], play: Play): Play {
  return (answer, path) => (texts.every((text) => path.includes(text)) ? play(answer, path) : answer());
}

/**
 * The plays that wait for their requests. A route is written as in its chapter: "GET /v1/devices/{id}". "*" stands
 * for every route without a play of its own.
 */
export function createPlays(routes: ReadonlySet<string>) {
  const once = new Map<string, Play[]>();
  const lasting = new Map<string, Play>();
  const requireRoute = (route: string) => {
    if (route !== '*' && !routes.has(route)) throw new Error(`No stand-in has ${route}`);
  };
  const controls = {
    next(route: string, play: Play) {
      requireRoute(route);
      once.set(route, [...(once.get(route) ?? []), play]);
    },
    /** Plays for all requests until the returned function is called. */
    always(route: string, play: Play) {
      requireRoute(route);
      lasting.set(route, play);
      return () => lasting.delete(route);
    },
    /** Carries out the next request and holds back its reply until `release()`. */
    hold(route: string) {
      const { play, done, release } = held();
      controls.next(route, play);
      return { done, release };
    },
  };
  const ordinary: Play = (answer) => answer();
  return {
    ...controls,
    playOf(route: string): Play {
      const own = once.get(route)?.shift() ?? lasting.get(route);
      return own ?? once.get('*')?.shift() ?? lasting.get('*') ?? ordinary;
    },
  };
}
