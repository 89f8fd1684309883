/** What `read` makes of one of many things. Undefined where it fails, so that the odd one costs only itself. */
export function readable<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
