import { setTimeout as wait } from 'node:timers/promises';

/**
 * Resolves with the result, or with `otherwise` after this time. The work continues, but doesn't keep the program
 * from ending.
 */
export function waitAtMost<Result, Late = undefined>(
  milliseconds: number,
  work: Promise<Result>,
  otherwise?: Late,
): Promise<Result | Late> {
  return Promise.race([work, wait(milliseconds, otherwise as Late, { ref: false })]);
}
