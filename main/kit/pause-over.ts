/**
 * Whether a pause that ends at `end` is over. `end` was written down by the wall clock; when that was set back since, the
 * pause must not last longer than its `length`.
 */
export function isPauseOver(end: number, length: number, now = Date.now()): boolean {
  return end <= now || end > now + length;
}
