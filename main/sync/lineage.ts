/** Covers the writes of several weeks, the usual age of a backup. */
const MAX_LINEAGE = 200;
const MAX_UNANSWERED = 4;

export const withNext = (lineage: readonly string[], next: string): string[] =>
  [...lineage.filter((mark) => mark !== next), next].slice(-MAX_LINEAGE);

/** Records a write before it is sent, because its answer may be lost. */
export const withWrite = <Write>(unanswered: readonly Write[] = [], next: Write): Write[] =>
  [...unanswered, next].slice(-MAX_UNANSWERED);

/**
 * Returns whether the service was restored from a backup. `known`: it is back at a state that this computer has seen,
 * so every difference here is newer. `unknown`: others have written since, so differences were never agreed on.
 * `lineage` lists the marks of all writes up to the stored state, its own last.
 */
export function setBackTo(
  {
    revision: newest = 0,
    lineage: seen = [],
  }: { revision?: number | undefined; lineage?: readonly string[] | undefined },
  { revision, lineage }: { revision: number; lineage: readonly string[] },
): 'known' | 'unknown' | undefined {
  const last = seen.at(-1);
  // Older programs and other clients write no marks, and may drop earlier ones.
  const hasAllMarks = lineage.length === revision && revision < MAX_LINEAGE;
  const isWithoutLast =
    last !== undefined &&
    !lineage.includes(last) &&
    (hasAllMarks || seen.some((mark) => lineage.includes(mark)));
  if (revision >= newest && !isWithoutLast) return undefined;
  return revision === 0 || seen.includes(lineage.at(-1) ?? '') ? 'known' : 'unknown';
}

/** Returns whether the service's data were reset. If the generation is unknown, a lower revision shows it. */
export function hasBegunAnew(
  known: { dataGeneration?: string | undefined; revision?: number },
  now: { dataGeneration?: string | undefined; revision: number },
): boolean {
  if (now.dataGeneration === undefined) return false;
  if (known.dataGeneration !== undefined || known.revision === undefined) {
    return known.dataGeneration !== now.dataGeneration;
  }
  return now.revision < known.revision;
}

export function readLineage(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((mark) => typeof mark === 'string').slice(-MAX_LINEAGE) : [];
}
