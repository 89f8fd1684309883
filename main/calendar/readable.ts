/** Returns undefined if `read` throws, so that one invalid entry doesn't affect the others. */
export function readable<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
