/** A smaller difference comes from the way of the answer, and from a header that counts whole seconds. */
const LEAST_DIFFERENCE_MS = 60_000;

/** How far the clock of the sync service is ahead of this computer's. */
let ahead = 0;

/**
 * The time by which the sync service judges its tokens and schedules. This computer's own clock may be hours off, as after
 * a change between Windows and Linux.
 */
export const serviceNow = (): number => Date.now() + ahead;

/** Every answer of the service tells its time. */
export function noteServiceTime({ headers }: Response): void {
  const difference = Date.parse(headers.get('date') ?? '') - Date.now();
  if (Number.isNaN(difference)) return;
  ahead = Math.abs(difference) < LEAST_DIFFERENCE_MS ? 0 : difference;
}
