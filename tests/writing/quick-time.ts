import { syncBuiltinESMExports } from 'node:module';
import timersPromises, { setImmediate } from 'node:timers/promises';
import { vi } from 'vitest';
// Loaded in advance: the program loads this module with the first sent letter, and the fake clock would run ahead meanwhile.
import 'libmime';

const FAKED = ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] as const;
/** After this many turns of the event loop without work, only the clock can make progress. */
const IDLE_TURNS = 20;
const MINUTE_MS = 60_000;
/** No program makes a user wait that long. */
const LONGEST_MS = 10 * MINUTE_MS;

// Vitest replaces only the global timers.
Object.assign(timersPromises, { setTimeout: pause });
syncBuiltinESMExports();

async function pause(ms?: number, value?: unknown, { signal }: { signal?: AbortSignal } = {}) {
  signal?.throwIfAborted();
  const { promise, resolve, reject } = Promise.withResolvers<unknown>();
  const timer = setTimeout(resolve, ms, value);
  signal?.addEventListener('abort', () => {
    clearTimeout(timer);
    reject(signal.reason);
  });
  return promise;
}

const isReadingFiles = () => process.getActiveResourcesInfo().some((name) => /^(FSReq|CloseReq)/.test(name));

/**
 * Fakes time for whole programs, so that no test waits for a pause: when nothing else can happen, the clock jumps to
 * the next timer.
 */
export function startQuickTime(start: string) {
  vi.useFakeTimers({ toFake: [...FAKED], now: new Date(start) });
  let atWork = 0;

  async function goOn(isDone = () => false): Promise<void> {
    for (let turn = 0; turn < IDLE_TURNS && !isDone(); turn += 1) {
      await setImmediate();
      if (atWork > 0 || isReadingFiles()) turn = 0;
    }
  }

  let jump: Promise<void> | undefined;
  async function jumpOnce(isDone: () => boolean): Promise<void> {
    await vi.advanceTimersToNextTimerAsync();
    await goOn(isDone);
    jump = undefined;
  }

  /** Lets time pass until `isDone`. Simultaneous callers share each jump. */
  async function passUntil(isDone: () => boolean): Promise<void> {
    await goOn(isDone);
    while (!isDone()) {
      jump ??= jumpOnce(isDone);
      await jump;
    }
  }

  return {
    /** Marks work that ends without any timer; the clock stands still meanwhile. */
    async during<Result>(work: () => Promise<Result>): Promise<Result> {
      atWork += 1;
      try {
        return await work();
      } finally {
        atWork -= 1;
      }
    },

    /** Waits for the result of a program's work, however long that takes. */
    async until<Result>(work: Promise<Result>): Promise<Result> {
      const never = Promise.withResolvers<never>();
      const timer = setTimeout(() => never.reject(new Error('This never ends')), LONGEST_MS);
      const result = Promise.race([work, never.promise]);
      let isDone = false;
      const end = () => {
        isDone = true;
      };
      result.then(end, end);
      await passUntil(() => isDone);
      clearTimeout(timer);
      return result;
    },

    /** Waits until nothing more can happen without the clock. */
    settle: () => goOn(),

    /** Skips most of the time, so that tasks that run every minute run only once. */
    async pass(minutes: number): Promise<void> {
      vi.setSystemTime(Date.now() + (minutes - 1) * MINUTE_MS);
      let isOver = false;
      setTimeout(() => {
        isOver = true;
      }, MINUTE_MS);
      await passUntil(() => isOver);
      await goOn();
    },
  };
}
export type QuickTime = ReturnType<typeof startQuickTime>;
