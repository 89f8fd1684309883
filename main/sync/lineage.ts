/** A service is restored from a backup of the last weeks. */
const MAX_LINEAGE = 200;

export const withNext = (lineage: readonly string[], next: string): string[] =>
  [...lineage.filter((mark) => mark !== next), next].slice(-MAX_LINEAGE);

/**
 * What is stored on the service carries the marks of all that it was made from. Whether `stored` was made from something
 * earlier than what this computer has seen last: the service had lost the newest, and others went on without it.
 */
export function isSetBack(seen: readonly string[] = [], stored: readonly string[]): boolean {
  const last = seen.at(-1);
  return last !== undefined && !stored.includes(last) && seen.some((mark) => stored.includes(mark));
}

export function readLineage(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((mark) => typeof mark === 'string').slice(-MAX_LINEAGE) : [];
}
