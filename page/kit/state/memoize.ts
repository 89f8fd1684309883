/** Caches the last result, so that equal arguments return the same object. */
export function memoizeLast<Arguments extends unknown[], Result>(
  compute: (...values: Arguments) => Result,
): (...values: Arguments) => Result {
  let last: { values: Arguments; result: Result } | undefined;
  return (...values) => {
    const same =
      last?.values.length === values.length && values.every((value, i) => value === last?.values[i]);
    if (!last || !same) last = { values, result: compute(...values) };
    return last.result;
  };
}
