/** Checks of texts that come from a file, a server or the page. Lengths count UTF-16 code units. */

export function matches(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value);
}

/** One line that a header, a command or a list entry can hold. It may be empty. */
export function isLine(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength && !/[\0\r\n]/.test(value);
}

/** A decoded header as one line: what its sender encoded may hold line ends, which no letter can be sent with. */
export function oneLine(text: string): string {
  return text.replace(/[\0\r\n]+/g, ' ').trim();
}

/** The beginning of a text. No letter or emoji is cut in half. */
export function cutText(text: string, maxLength: number): string {
  const part = text.slice(0, maxLength);
  return part.isWellFormed() || !text.isWellFormed() ? part : part.slice(0, -1);
}

/**
 * The text with its accents joined to their letters, so that names that look the same are the same. It ends where it surely
 * holds more than `maxLength`: thousands of accents in a row would take minutes.
 */
export const composed = (text: string, maxLength: number, form: 'NFC' | 'NFKC' = 'NFC') =>
  text.slice(0, 4 * maxLength).normalize(form);

/** Marks that turn the reading direction can make "exe.txt" out of "txt.exe". */
export function withoutDirectionMarks(text: string): string {
  return text.replace(/[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '');
}

/** Every gap as one blank, also one of characters that only look like it. A long gap pushes out of sight what follows it. */
export function withoutGaps(text: string): string {
  return text.replace(/[\s\u115f\u1160\u2800\u3164\uffa0][\s\u2800\p{Default_Ignorable_Code_Point}]*/gu, ' ');
}

/** The id of an account, a rule, a device or a connection. */
export function isIdentifier(value: unknown): value is string {
  return matches(value, /^[A-Za-z0-9_-]{1,128}$/);
}

export function isLowerCaseUuid(value: unknown): value is string {
  return matches(value, /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/);
}

/** 32 bytes in base64url, as a session, a key or an attempt to sign in has them. */
export function isSecretText(value: unknown): value is string {
  return matches(value, /^[A-Za-z0-9_-]{43}$/);
}
