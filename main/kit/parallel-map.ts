/**
 * Runs the task for each value, at most `limit` of them at a time, and gives the results in the order of the values.
 * After a failure no further one is begun; it is raised when those under way have ended.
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
