/**
 * Removes what is copied along with addresses from web pages and chats: invisible characters, such as direction marks, and
 * the other parts of a link, as in `mailto:anna@example.org?subject=Hello`.
 */
export const withoutCopiedParts = (text: string): string =>
  text
    .replace(/\p{Cf}/gu, '')
    .replace(/(^|[\s,;<])mailto:/gi, '$1')
    .replace(/(@[^\s@,;<>?]+)\?[^\s,;<>]*/g, '$1');

/** Returns whether a text is exactly one e-mail address. */
export function isMailAddress(text: string): boolean {
  return text.length <= 320 && /^[^\s<>@]+@[^\s<>@]+\.[^\s<>@]+$/.test(text);
}
