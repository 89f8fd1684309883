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

/** One table of functions out of several. It doesn't compile when two of them have the same name: the last would win. */
export function joinTables<Tables extends readonly object[]>(
  ...tables: Tables & Apart<Tables>
): Joined<Tables> {
  return Object.assign({}, ...tables) as Joined<Tables>;
}
