import { syncBuiltinESMExports } from 'node:module';
import timersPromises, { setImmediate } from 'node:timers/promises';
import { vi } from 'vitest';
// The program loads it with the first letter that leaves. That takes no time on the clock here, which would run ahead.
import 'libmime';

const FAKED = ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] as const;
/** So many turns without any work, and only time can go on with it. */
const IDLE_TURNS = 20;
const MINUTE_MS = 60_000;
/** No program lets a person wait that long. */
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

/** Time for whole programs of which nobody waits for a pause: once nothing else can happen, it jumps to the next timer. */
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

  /** Lets time pass until something has happened. Whoever waits at the same time goes the same way. */
  async function passUntil(isDone: () => boolean): Promise<void> {
    await goOn(isDone);
    while (!isDone()) {
      jump ??= jumpOnce(isDone);
      await jump;
    }
  }

  return {
    /** Work that ends without any timer. */
    async during<Result>(work: () => Promise<Result>): Promise<Result> {
      atWork += 1;
      try {
        return await work();
      } finally {
        atWork -= 1;
      }
    },

    /** Waits for something that a program does, however long that takes. */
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

    /** Lets everything happen that needs no more time. */
    settle: () => goOn(),

    /** What the programs do every minute is done once. */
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
