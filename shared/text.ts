/** Checks for texts from files, servers or the page. Lengths count UTF-16 code units. */

export function matches(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value);
}

/** Returns whether a text is a single line, possibly empty, as headers, commands and list entries need it. */
export function isLine(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength && !/[\0\r\n]/.test(value);
}

/** Joins a decoded header to one line: encoded headers may contain line breaks, with which no letter can be sent. */
export function oneLine(text: string): string {
  return text.replace(/[\0\r\n]+/g, ' ').trim();
}

/** Shortens a text without cutting a letter or an emoji in half. */
export function cutText(text: string, maxLength: number): string {
  const part = text.slice(0, maxLength);
  return part.isWellFormed() || !text.isWellFormed() ? part : part.slice(0, -1);
}

/**
 * Composes accents with their letters, so that names that look the same are equal. Only the beginning is composed,
 * but always more than `maxLength` characters if there are more: thousands of accents in a row would take minutes.
 */
export const composed = (text: string, maxLength: number, form: 'NFC' | 'NFKC' = 'NFC') =>
  text.slice(0, 4 * maxLength).normalize(form);

/** Removes direction marks, which can make "txt.exe" look like "exe.txt". */
export function withoutDirectionMarks(text: string): string {
  return text.replace(/[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '');
}

/** Turns every gap into one space, even if it only looks like one. A long gap would push text out of view. */
export function withoutGaps(text: string): string {
  return text.replace(/[\s\u115f\u1160\u2800\u3164\uffa0][\s\u2800\p{Default_Ignorable_Code_Point}]*/gu, ' ');
}

/** Returns whether this is an id of an account, a rule, a device or a connection. */
export function isIdentifier(value: unknown): value is string {
  return matches(value, /^[A-Za-z0-9_-]{1,128}$/);
}

export function isLowerCaseUuid(value: unknown): value is string {
  return matches(value, /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/);
}

/** Returns whether this is a secret of 32 bytes in base64url, as sessions, keys and sign-in attempts use. */
export function isSecretText(value: unknown): value is string {
  return matches(value, /^[A-Za-z0-9_-]{43}$/);
}
