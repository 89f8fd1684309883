/** Covers the writes of several weeks, the usual age of a backup. */
const MAX_LINEAGE = 200;
const MAX_UNANSWERED = 4;

export const withNext = (lineage: readonly string[], next: string): string[] =>
  [...lineage.filter((mark) => mark !== next), next].slice(-MAX_LINEAGE);

/** Records a write before it is sent, because its answer may be lost. */
export const withWrite = <Write>(unanswered: readonly Write[] = [], next: Write): Write[] =>
  [...unanswered, next].slice(-MAX_UNANSWERED);

/** The state of a service's data. `lineage` lists the marks of all writes up to it, its own last. */
type State = {
  revision?: number | undefined;
  lineage?: readonly string[] | undefined;
  dataGeneration?: string | undefined;
};

/**
 * What can happen to a service's data, besides usual writes. `reset`: they were deleted. `known`: a backup brought back a
 * state that this computer has seen, so every difference here is newer. `unknown`: others have written after that, so
 * differences were never agreed on.
 */
export type SyncEvent = 'reset' | 'known' | 'unknown';

/** Returns what has happened since this computer last saw the data. */
export function eventSince(
  { revision: newest = 0, lineage: seen = [], dataGeneration }: State = {},
  now: State & { revision: number; lineage: readonly string[] },
): SyncEvent | undefined {
  const { revision, lineage } = now;
  const isAnew = dataGeneration === undefined ? revision < newest : dataGeneration !== now.dataGeneration;
  if (isAnew && now.dataGeneration !== undefined) return 'reset';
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

export function readLineage(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((mark) => typeof mark === 'string').slice(-MAX_LINEAGE) : [];
}
