/** Returns a function that never runs twice at once. Forced calls during a run share one following run. */
export function createOneRun(begin: (isForced: boolean) => Promise<void>, onEnd = () => {}) {
  let active: Promise<void> | undefined;
  let next: Promise<void> | undefined;

  function run(isForced = false): Promise<void> {
    const current = active ?? next;
    if (!current) {
      active = begin(isForced).finally(() => {
        active = undefined;
        onEnd();
      });
      return active;
    }
    if (!isForced) return current;
    next ??= current
      .catch(() => {})
      .then(() => {
        next = undefined;
        return run(true);
      });
    return next;
  }

  return {
    run,
    pending: () => next ?? active,
  };
}
