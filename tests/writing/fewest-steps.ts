import type { Step } from './steps.ts';

/** Returns the steps without those that a failure doesn't need. `fails` plays them again. */
export async function fewestSteps(
  steps: readonly Step[],
  fails: (steps: readonly Step[]) => Promise<boolean>,
): Promise<readonly Step[]> {
  for (let size = Math.ceil(steps.length / 2); size > 0; size = Math.floor(size / 2)) {
    for (let end = steps.length; end > 0; end -= size) {
      const start = Math.max(0, end - size);
      const fewer = steps.toSpliced(start, end - start);
      // With fewer steps in between, going back to the same state takes a smaller number.
      const nearer = fewer.map((step, index) => {
        const isShorter = index >= start && step.act === 'goes back';
        return isShorter ? { ...step, number: Math.max(1, (step.number ?? 1) - size) } : step;
      });
      if (await fails(fewer)) steps = fewer;
      else if (await fails(nearer)) steps = nearer;
    }
  }
  for (const [index, { killedAfter, line, server, isMeanwhile, ...calm }] of steps.entries()) {
    const isCalm = killedAfter === undefined && !line && !server && !isMeanwhile;
    const calmer = steps.with(index, calm);
    if (!isCalm && (await fails(calmer))) steps = calmer;
  }
  return steps;
}
