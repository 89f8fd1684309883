export type JsonRecord = Record<string, unknown>;

/** Returns true for a plain JSON object: not null, not an array. */
export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Returns the result of `read`, or undefined if it throws. */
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

/** Returns a copy without undefined members. */
export function withoutAbsent<Value extends object>(record: Value): Partial<Value> {
  return Object.fromEntries(
    Object.entries(record).filter(([, value]) => value !== undefined),
  ) as Partial<Value>;
}
