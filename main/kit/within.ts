import { setTimeout as wait } from 'node:timers/promises';

/** What the work answers, or `otherwise` when it takes longer. It goes on all the same, and holds up no end of the program. */
export function within<Result, Late = undefined>(
  milliseconds: number,
  work: Promise<Result>,
  otherwise?: Late,
): Promise<Result | Late> {
  return Promise.race([work, wait(milliseconds, otherwise as Late, { ref: false })]);
}
