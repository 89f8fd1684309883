import { Readable } from 'node:stream';
import { setImmediate } from 'node:timers/promises';

/**
 * What happens to one request in place of the ordinary answer. `answer` lets the service do what it was asked, and
 * `path` is what it was asked for, with the query.
 */
export type Play = (answer: () => Promise<Response>, path: string) => Response | Promise<Response>;

/** As `fetch` fails: the reason is a code of the network underneath. */
export function networkFailure(code: string): TypeError {
  return new TypeError('fetch failed', { cause: Object.assign(new Error(code), { code }) });
}

/** Nothing is done; this is answered. A text goes out as it is, everything else as JSON. */
export function refused(status: number, body: unknown = {}, headers: Record<string, string> = {}): Play {
  const isText = typeof body === 'string';
  const type = isText ? 'text/plain' : 'application/json';
  const text = isText ? body : JSON.stringify(body);
  return () =>
    new Response(status === 204 ? null : text, { status, headers: { 'Content-Type': type, ...headers } });
}

/** Nothing is done; the service can't be reached. */
export function unreachable(code = 'ECONNREFUSED'): Play {
  return () => Promise.reject(networkFailure(code));
}

/** Everything is done, and the reply is lost on its way. */
export const lost: Play = async (answer) => {
  await answer();
  throw networkFailure('ECONNRESET');
};

/** Everything is done, and the reply differs in these members. */
export function altered(members: object): Play {
  return async (answer) => {
    const reply = await answer();
    return Response.json({ ...((await reply.json()) as object), ...members }, { status: reply.status });
  };
}

/** The request that `record` is played for is answered as ever, and the one of `replay` gets the same reply again. */
export function repeated() {
  let first: unknown;
  const record: Play = async (answer) => {
    const reply = await answer();
    first = await reply.clone().json();
    return reply;
  };
  return { record, replay: (() => Response.json(first)) satisfies Play };
}

/** Everything is done, and the reply comes in twelve pieces with a pause after each. */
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

/** Everything is done, and the reply waits for `release()`. `done` settles when it began to wait. */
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

/** One request in so many gets the next of these troubles; the others are answered as ever. */
export function nowAndThen(every: number, troubles: readonly Play[]): Play {
  let count = 0;
  return (answer, path) => {
    count += 1;
    const trouble = count % every === 0 ? troubles[(count / every) % troubles.length] : undefined;
    return trouble ? trouble(answer, path) : answer();
  };
}

/** Only for the requests whose path, with the query, holds all these texts; the others are answered as ever. */
export function onlyFor(texts: readonly string[], play: Play): Play {
  return (answer, path) => (texts.every((text) => path.includes(text)) ? play(answer, path) : answer());
}

/**
 * The plays that wait for their requests. A route is written as in its chapter: "GET /v1/devices/{id}". "*" stands for
 * every route that has no play of its own.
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
    /** Until the returned function is called. */
    always(route: string, play: Play) {
      requireRoute(route);
      lasting.set(route, play);
      return () => lasting.delete(route);
    },
    /** The next request is carried out, and its reply held back until `release()`. */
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
