/** A service is restored from a backup of the last weeks. */
const MAX_LINEAGE = 200;
/** Of writes that never arrive, the last few tell enough. */
const MAX_UNANSWERED = 4;

export const withNext = (lineage: readonly string[], next: string): string[] =>
  [...lineage.filter((mark) => mark !== next), next].slice(-MAX_LINEAGE);

/** Noted before a write: the answer may be lost, or the program end before it comes. */
export const withWrite = <Write>(unanswered: readonly Write[] = [], next: Write): Write[] =>
  [...unanswered, next].slice(-MAX_UNANSWERED);

/**
 * Whether the service has lost the newest that this computer has seen there. `known`: it is back at something seen before, so
 * all that differs here is newer. `unknown`: others have gone on from there, and what differs was agreed on by nobody.
 * `lineage` are the marks of all that the stored was made from, its own last.
 */
export function setBackTo(
  {
    revision: newest = 0,
    lineage: seen = [],
  }: { revision?: number | undefined; lineage?: readonly string[] | undefined },
  { revision, lineage }: { revision: number; lineage: readonly string[] },
): 'known' | 'unknown' | undefined {
  const last = seen.at(-1);
  // Each write leaves a mark, but for those of older programs and other clients, which may also drop the earlier ones.
  const hasAllMarks = lineage.length === revision && revision < MAX_LINEAGE;
  const isWithoutLast =
    last !== undefined &&
    !lineage.includes(last) &&
    (hasAllMarks || seen.some((mark) => lineage.includes(mark)));
  if (revision >= newest && !isWithoutLast) return undefined;
  return revision === 0 || seen.includes(lineage.at(-1) ?? '') ? 'known' : 'unknown';
}

/**
 * Whether the service's data began anew since then. A registration doesn't tell their generation, nor does an older service:
 * then only a lower revision shows it.
 */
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
