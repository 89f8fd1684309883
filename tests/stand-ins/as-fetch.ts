import { networkFailure } from './plays.ts';

/**
 * Makes a stand-in usable as `fetch`: with deadlines and redirects as on a network, and with the server's time in
 * each answer.
 */
export function asFetch(answer: (request: Request) => Promise<Response>, now: () => number): typeof fetch {
  return async function fetchFromStandIn(input, options) {
    const request = new Request(input, options);
    // The request and its own signal may be garbage-collected while the reply is still being read.
    const signal = options?.signal ?? request.signal;
    signal.throwIfAborted();
    const aborted = Promise.withResolvers<never>();
    const onAbort = () => aborted.reject(signal.reason);
    signal.addEventListener('abort', onAbort);
    try {
      const reply = await Promise.race([answer(request), aborted.promise]);
      const isRedirect = reply.status >= 300 && reply.status < 400;
      if (isRedirect && request.redirect === 'error') throw networkFailure('unexpected redirect');
      if (isRedirect && request.redirect === 'follow') {
        return await fetchFromStandIn(new URL(reply.headers.get('location') ?? '', request.url), options);
      }
      // A deadline also ends a reply that is still being read.
      const body = reply.body?.pipeThrough(new TransformStream(), { signal }) ?? null;
      const headers = new Headers(reply.headers);
      if (!headers.has('date')) headers.set('date', new Date(now()).toUTCString());
      const { status, statusText } = reply;
      return new Response(body, { status, statusText, headers });
    } finally {
      signal.removeEventListener('abort', onAbort);
    }
  };
}
