type PeriodicLoop = {
  start(): void;
  wake(): void;
  stop(): void;
  /** For work outside the loop: returns a test that turns false when that work is outdated. */
  current(): () => boolean;
};

/**
 * Repeats a piece of background work, never twice at once. `isCurrent` returns false once a run is outdated and its
 * results must be ignored. A failed run doesn't stop later ones.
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
