/** Inserts what only the second list has, behind the entry that precedes it there. */
export function joined(first: readonly string[], second: readonly string[]): string[] {
  const all = [...first];
  for (const [index, key] of second.entries()) {
    if (!all.includes(key)) all.splice(all.indexOf(second[index - 1] ?? '') + 1, 0, key);
  }
  return all;
}
