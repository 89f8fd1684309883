/** A service is restored from a backup of the last weeks. */
const MAX_LINEAGE = 200;

export const withNext = (lineage: readonly string[], next: string): string[] =>
  [...lineage.filter((mark) => mark !== next), next].slice(-MAX_LINEAGE);

/**
 * What is stored on the service carries the marks of all that it was made from. Whether `stored` was not made from what this
 * computer has seen last: the service had lost the newest, and others may have gone on without it. An earlier version of the
 * program, which leaves no marks, may have written what `hasAllMarks` isn't said of.
 */
export function isSetBack(
  seen: readonly string[] = [],
  stored: readonly string[],
  { hasAllMarks }: { hasAllMarks: boolean },
): boolean {
  const last = seen.at(-1);
  if (last === undefined || stored.includes(last)) return false;
  const isShort = hasAllMarks ? stored.length < MAX_LINEAGE : stored.length === 0;
  return isShort || seen.some((mark) => stored.includes(mark));
}

export function readLineage(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((mark) => typeof mark === 'string').slice(-MAX_LINEAGE) : [];
}
