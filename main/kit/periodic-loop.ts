type PeriodicLoop = {
  start(): void;
  wake(): void;
  stop(): void;
  /** For work beside the loop: says whether that is out of date, as a run of the loop is told. */
  current(): () => boolean;
};

/**
 * Does one piece of background work again and again, never twice at once. `isCurrent` turns false once the run is out
 * of date; what it found then counts for nothing. A failing run never stops the later ones.
 */
export function createPeriodicLoop(
  run: (isCurrent: () => boolean) => Promise<unknown>,
  intervalMs: number,
): PeriodicLoop {
  let isActive = false;
  let isRunning = false;
  let revision = 0;
  let timer: NodeJS.Timeout | undefined;

  function current(): () => boolean {
    const began = revision;
    return () => isActive && revision === began;
  }

  async function runOnce(): Promise<void> {
    if (!isActive || isRunning) return;
    isRunning = true;
    clearTimeout(timer);
    const started = revision;
    await run(current()).catch(() => {});
    isRunning = false;
    if (isActive) timer = setTimeout(runOnce, revision === started ? intervalMs : 0).unref();
  }

  return {
    current,
    start() {
      if (isActive) return;
      isActive = true;
      void runOnce();
    },
    wake() {
      revision += 1;
      void runOnce();
    },
    stop() {
      isActive = false;
      revision += 1;
      clearTimeout(timer);
    },
  };
}
