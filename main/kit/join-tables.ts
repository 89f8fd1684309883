type NamesOfOthers<Tables extends readonly object[], Index extends keyof Tables> = {
  [Other in keyof Tables]: Other extends Index ? never : keyof Tables[Other];
}[number];
type Apart<Tables extends readonly object[]> = {
  [Index in keyof Tables]: { [Name in keyof Tables[Index] & NamesOfOthers<Tables, Index>]: never };
};
type Joined<Tables extends readonly object[]> = Tables extends readonly [
  infer First,
  ...infer Rest extends readonly object[],
]
  ? First & Joined<Rest>
  : unknown;

/** Merges tables of functions. It doesn't compile if two tables share a name, because the last one would win silently. */
export function joinTables<Tables extends readonly object[]>(
  ...tables: Tables & Apart<Tables>
): Joined<Tables> {
  return Object.assign({}, ...tables) as Joined<Tables>;
}
