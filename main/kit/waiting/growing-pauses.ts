import { isPauseOver } from './pause-over.ts';

/** Waiting times for repeated failures: each is twice as long as the last, up to `longestMs`. */
export function createGrowingPauses(firstMs: number, longestMs: number) {
  const pauses = new Map<string, { length: number; end: number }>();
  return {
    isOver(key: string): boolean {
      const { end = 0, length = 0 } = pauses.get(key) ?? {};
      return isPauseOver(end, length);
    },
    begin(key: string): void {
      const { length: last } = pauses.get(key) ?? {};
      const length = last === undefined ? firstMs : Math.min(last * 2, longestMs);
      pauses.set(key, { length, end: Date.now() + length });
    },
    forget: (key: string) => void pauses.delete(key),
  };
}
