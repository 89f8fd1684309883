/** Inserts what only the second list has, behind the entry that precedes it there. */
export function joined(first: readonly string[], second: readonly string[]): string[] {
  const all = [...first];
  for (const [index, key] of second.entries()) {
    if (!all.includes(key)) all.splice(all.indexOf(second[index - 1] ?? '') + 1, 0, key);
  }
  return all;
}

/** Sorts the keys that the order names. All others keep their places. */
export function sorted<Key>(keys: readonly Key[], order: readonly Key[]): Key[] {
  const named = order.filter((key) => keys.includes(key)).values();
  return keys.map((key) => (order.includes(key) ? (named.next().value ?? key) : key));
}

/** Compares only the keys that both lists have. */
export function isSameOrder(one: readonly string[], other: readonly string[]): boolean {
  const common = one.filter((key) => other.includes(key));
  return common.join() === other.filter((key) => one.includes(key)).join();
}
