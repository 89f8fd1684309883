/** Runs every step, one after another, whatever became of those before. */
export async function runEach(steps: readonly (() => unknown)[]): Promise<void> {
  for (const step of steps) {
    try {
      await step();
    } catch {}
  }
}
