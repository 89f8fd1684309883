/** Whether a pause until `end` is over. If the clock was set back since, the pause still lasts no longer than `length`. */
export function isPauseOver(end: number, length: number, now = Date.now()): boolean {
  return end <= now || end > now + length;
}
