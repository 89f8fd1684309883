import { monitorEventLoopDelay } from 'node:perf_hooks';

/** The longest time in milliseconds for which `work` kept everything else of this process waiting. */
export async function longestPause(work: () => Promise<unknown>): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  await work();
  // The last pause is counted when the timer fires again.
  await new Promise((resolve) => setTimeout(resolve, 5));
  delays.disable();
  return delays.max / 1e6;
}
