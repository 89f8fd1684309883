/** Smaller differences come from the transfer time and from headers in whole seconds. */
const LEAST_DIFFERENCE_MS = 60_000;

/** The difference between the service's clock and this computer's. */
let ahead = 0;

/** Returns the time of the sync service, by which tokens and schedules are judged. The local clock may be hours off. */
export const serviceNow = (): number => Date.now() + ahead;

export function noteServiceTime({ headers }: Response): void {
  const difference = Date.parse(headers.get('date') ?? '') - Date.now();
  if (Number.isNaN(difference)) return;
  ahead = Math.abs(difference) < LEAST_DIFFERENCE_MS ? 0 : difference;
}
