/** Runs every step in order, even if earlier ones fail. */
export async function runEach(steps: readonly (() => unknown)[]): Promise<void> {
  for (const step of steps) {
    try {
      await step();
    } catch {}
  }
}
