/**
 * Gives a function that never has two runs at once. Who forces one while another is under way gets the next: it begins with all
 * that has changed until then, and is one for everybody who asks.
 */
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
    /** Settles when nothing is under way any more. */
    pending: () => next ?? active,
  };
}
