/** The heartbeat of a download. `tick` never runs twice at once and tells how long there is nothing to do after it. */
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
    /** The next tick comes after so long, or at once. */
    schedule,
    /** Settles when the running tick has ended. */
    async settled(): Promise<void> {
      await running;
    },
    /** Nothing begins afterwards. */
    stop() {
      isStopped = true;
      clearTimeout(timer);
    },
  };
}
