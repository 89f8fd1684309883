/**
 * Runs the task for each value, at most `limit` at a time, and returns the results in order. After a failure no
 * further task starts; the failure is thrown when the running ones have ended.
 */
export async function parallelMap<Value, Result>(
  values: readonly Value[],
  limit: number,
  task: (value: Value) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const failures: unknown[] = [];
  const open = values.entries();
  const work = async () => {
    for (const [index, value] of open) {
      try {
        results[index] = await task(value);
      } catch (error) {
        failures.push(error);
      }
      if (failures.length > 0) return;
    }
  };
  await Promise.all(Array.from({ length: Math.min(limit, values.length) }, work));
  if (failures.length > 0) throw failures[0];
  return results;
}
