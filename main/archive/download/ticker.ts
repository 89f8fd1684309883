/** Runs `tick` repeatedly, never twice at once. `tick` returns the delay before the next run. */
export function createTicker(tick: () => Promise<number>, retryMs: number) {
  let isStopped = true;
  let timer: NodeJS.Timeout | undefined;
  let running: Promise<void> | undefined;
  let isWakeRequested = false;

  function schedule(waitMs = 0): void {
    if (isStopped) return;
    if (running) {
      isWakeRequested ||= waitMs === 0;
      return;
    }
    clearTimeout(timer);
    timer = setTimeout(() => {
      running = runTick();
    }, waitMs).unref();
  }

  async function runTick(): Promise<void> {
    isWakeRequested = false;
    const waitMs = await tick().catch(() => retryMs);
    running = undefined;
    schedule(isWakeRequested ? 0 : waitMs);
  }

  return {
    isStopped: () => isStopped,
    start() {
      isStopped = false;
      schedule();
    },
    /** Schedules the next tick after a delay, or at once. */
    schedule,
    /** Resolves when the running tick has ended. */
    async settled(): Promise<void> {
      await running;
    },
    /** Prevents further ticks. */
    stop() {
      isStopped = true;
      clearTimeout(timer);
    },
  };
}
