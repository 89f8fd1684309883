import { type AskThread, type Operations, startThread } from './thread-client.ts';

/** A thread that runs only while it is needed, because each takes 50 MB of memory. */
export function createBriefThread<Served extends Operations>(file: URL) {
  let thread: ReturnType<typeof startThread<Served>> | undefined;
  let calls = 0;
  let neededUntil = 0;
  let ending: NodeJS.Timeout | undefined;

  function start() {
    const started = startThread<Served>(file, () => {
      if (thread === started) thread = undefined;
    });
    return started;
  }

  async function end(): Promise<void> {
    clearTimeout(ending);
    const ended = thread;
    thread = undefined;
    await ended?.end();
  }

  return {
    /** Runs `work` with the thread and ends the thread `keptMs` after the last use. */
    async use<Result>(keptMs: number, work: (ask: AskThread<Served>) => Promise<Result>): Promise<Result> {
      clearTimeout(ending);
      calls += 1;
      thread ??= start();
      try {
        return await work(thread.ask);
      } finally {
        calls -= 1;
        const now = performance.now();
        neededUntil = Math.max(neededUntil, now + keptMs);
        if (calls === 0) ending = setTimeout(end, neededUntil - now).unref();
      }
    },
    end,
  };
}
