import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { isLowerCaseUuid, matches } from '../../shared/text.ts';

/** An error that the service returns instead of carrying out the request. */
export class Refusal extends Error {
  readonly status: number;
  readonly reply: object;
  constructor(status: number, code: string, more: object = {}) {
    super(code);
    this.status = status;
    this.reply = { error: code, ...more };
  }
}

/** A request that no correct client sends. */
export class MalformedRequest extends Refusal {
  constructor(reason: string) {
    super(400, 'invalid_request');
    this.message = reason;
  }
}

type Check<Value> = (value: unknown) => value is Value;
type Checks = Record<string, Check<unknown>>;
type Checked<Table extends Checks> = {
  [Name in keyof Table]: Table[Name] extends Check<infer V> ? V : never;
};

/** Checks the members of a request body: all in `required`, any in `optional`, and no others. */
export function readForm<Required extends Checks, Optional extends Checks = Record<never, never>>(
  body: unknown,
  required: Required,
  optional?: Optional,
): Checked<Required> & Partial<Checked<Optional>> {
  if (!isRecord(body)) throw new MalformedRequest('the body is no JSON object');
  const all: Checks = { ...required, ...optional };
  for (const name of new Set([...Object.keys(required), ...Object.keys(body)])) {
    if (!Object.hasOwn(all, name)) throw new MalformedRequest(`${name} is no member of this request`);
    if (!all[name]?.(body[name])) throw new MalformedRequest(`${name} has a wrong form`);
  }
  return body as Checked<Required> & Partial<Checked<Optional>>;
}

const one =
  <const Value>(...values: Value[]): Check<Value> =>
  (value): value is Value =>
    values.includes(value as Value);

export const isTrue = one(true);
export const oneOf = one;
export const isText: Check<string> = (value) => typeof value === 'string';
export const textUpTo =
  (length: number): Check<string> =>
  (value): value is string =>
    isText(value) && value.length <= length;
export const isObject: Check<JsonRecord> = isRecord;
export const isUuid: Check<string> = isLowerCaseUuid;
export const isIsoTime: Check<string> = (value): value is string =>
  matches(value, /^\d{4}-\d\d-\d\dT/) && !Number.isNaN(Date.parse(value));
export const listOf =
  <Value>(check: Check<Value>, maxLength: number): Check<Value[]> =>
  (value): value is Value[] =>
    Array.isArray(value) &&
    value.length <= maxLength &&
    value.every(check) &&
    new Set(value).size === value.length;
/** 32 bytes in base64url, the form of derived keys and of every token and id that the service issues. */
export const isKeyText: Check<string> = (value) => matches(value, /^[A-Za-z0-9_-]{43}$/);
export const isDataKey: Check<string> = (value): value is string =>
  isKeyText(value) && Buffer.from(value, 'base64url').toString('base64url') === value;
export const isSha256: Check<string> = (value) => matches(value, /^[0-9a-f]{64}$/);
export const isRevision: Check<number> = (value): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0;
export const isEmailForm: Check<string> = (value): value is string =>
  matches(value, /^[^\s@]+@[^\s@]+$/) && value.length <= 254 && value === value.trim().toLowerCase();
export const isDeviceName: Check<string> = (value) => matches(value, /^[^\p{Cc}]{1,64}$/u);
export const orNull =
  <Value>(check: Check<Value>): Check<Value | null> =>
  (value): value is Value | null =>
    value === null || check(value);

/** Standard Base64 with padding, in its canonical form. */
export const isBase64 =
  (minBytes: number, maxBytes = minBytes): Check<string> =>
  (value): value is string => {
    if (typeof value !== 'string' || value.length > Math.ceil(maxBytes / 3) * 4) return false;
    const bytes = Buffer.from(value, 'base64');
    return bytes.length >= minBytes && bytes.length <= maxBytes && bytes.toString('base64') === value;
  };

/** The Base64 of a nonce, a tag and at least one byte between. */
export const isSealedText = (maxBytes: number) => isBase64(29, maxBytes);
