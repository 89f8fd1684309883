/** Returns a function that runs steps one after another, even if earlier ones fail. */
export function createSerialQueue() {
  let last: Promise<unknown> = Promise.resolve();
  return function inTurn<Result>(step: () => Result | Promise<Result>): Promise<Result> {
    const result = last.then(step);
    last = result.catch(() => {});
    return result;
  };
}
