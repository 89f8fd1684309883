import type { Workspace } from './workspace.ts';

export const MINUTE = 60_000;
/** Returning to the window fires several events within a moment. */
export const LEAST_GAP_MS = 10_000;

/** Work that runs while `reason` returns values, and starts again when they change. */
export type Task = {
  reason(workspace: Workspace): readonly unknown[] | undefined;
  run(workspace: Workspace, signal: AbortSignal): void;
};

const ONE_REASON: readonly unknown[] = [];
/** The reason of a task that runs as long as the window is open. */
export const always = () => ONE_REASON;

export function after(delay: number, run: () => void, signal: AbortSignal): void {
  const timer = setTimeout(run, delay);
  signal.addEventListener('abort', () => clearTimeout(timer));
}

export function every(period: number, run: () => void, signal: AbortSignal): void {
  const timer = setInterval(run, period);
  signal.addEventListener('abort', () => clearInterval(timer));
}

export function onReturn(run: () => void, signal: AbortSignal): void {
  window.addEventListener('focus', run, { signal });
  document.addEventListener('visibilitychange', run, { signal });
}

/** Skips a call while the previous one is running, or if it began less than `gap` ago. */
export function oneAtATime(run: () => Promise<unknown>, gap = 0): () => void {
  let running = false;
  let lastStart = Number.NEGATIVE_INFINITY;
  return () => {
    if (running || performance.now() - lastStart < gap) return;
    running = true;
    lastStart = performance.now();
    void run().finally(() => {
      running = false;
    });
  };
}
