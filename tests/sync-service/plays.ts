/** What happens to one request in place of the ordinary answer. `answer` lets the service do what it was asked. */
export type Play = (answer: () => Promise<Response>) => Response | Promise<Response>;

/** As `fetch` fails: the reason is a code of the network underneath. */
export function networkFailure(code: string): TypeError {
  return new TypeError('fetch failed', { cause: Object.assign(new Error(code), { code }) });
}

/** Nothing is done; this is answered. A text goes out as it is, everything else as JSON. */
export function refused(status: number, body: unknown = {}, headers: Record<string, string> = {}): Play {
  const text = typeof body === 'string' ? body : JSON.stringify(body);
  return () => new Response(status === 204 ? null : text, { status, headers });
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
    return Response.json({ ...(await reply.json()), ...members }, { status: reply.status });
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
