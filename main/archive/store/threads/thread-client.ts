import { readFileSync } from 'node:fs';
import { Worker } from 'node:worker_threads';
import { archiveClosed } from '../archive-error.ts';
import { type ThreadCall, type ThreadReply, unpackFailure } from './thread-messages.ts';

// biome-ignore lint/suspicious/noExplicitAny: the operations of a thread take whatever they need.
export type Operations = Record<string, (...args: any[]) => unknown>;

export type AskThread<Served extends Operations> = <Name extends keyof Served>(
  name: Name,
  ...args: Parameters<Served[Name]>
) => Promise<Awaited<ReturnType<Served[Name]>>>;

/** Starts a thread that serves calls in order. Passing many objects as JSON takes a tenth of the time. */
export function startThread<Served extends Operations>(file: URL, onEnded = () => {}) {
  // In the packaged program this file is inside the program's archive, and only this thread can read it reliably.
  const isCompiled = file.pathname.endsWith('.cjs');
  const thread = new Worker(isCompiled ? readFileSync(file, 'utf8') : file, {
    eval: isCompiled,
    // By default, short-lived objects grow to 60 MB before they are collected, with no gain in speed.
    resourceLimits: { maxYoungGenerationSizeMb: 4 },
  });
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let calls = 0;
  let isEnded = false;

  thread.on('message', ({ id, value, failure }: ThreadReply) => {
    const call = waiting.get(id);
    waiting.delete(id);
    if (failure) call?.reject(unpackFailure(failure));
    else call?.resolve(value);
  });
  const end = (error: Error) => {
    if (isEnded) return;
    isEnded = true;
    for (const call of waiting.values()) call.reject(error);
    waiting.clear();
    onEnded();
  };
  thread.on('error', end);
  thread.on('exit', () => end(archiveClosed()));

  const ask = (name: string, ...args: unknown[]) => {
    if (isEnded) return Promise.reject(archiveClosed());
    const call = Promise.withResolvers<unknown>();
    calls += 1;
    thread.postMessage({ id: calls, name, args } satisfies ThreadCall);
    waiting.set(calls, call);
    return call.promise;
  };
  return { ask: ask as AskThread<Served>, end: () => thread.terminate() };
}
