export type JsonRecord = Record<string, unknown>;

/** True for a plain JSON object: not null, not a list. */
export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** What a reader makes of a value; nothing where it refuses it. */
export function unlessRefused<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

export function hasOnly(record: object, members: readonly string[]): boolean {
  return Object.keys(record).every((name) => members.includes(name));
}

/** A copy without the members that are undefined. */
export function withoutAbsent<Value extends object>(record: Value): Partial<Value> {
  return Object.fromEntries(
    Object.entries(record).filter(([, value]) => value !== undefined),
  ) as Partial<Value>;
}
