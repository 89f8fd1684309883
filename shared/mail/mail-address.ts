/**
 * Removes invisible characters, such as direction marks, which are copied along from web pages and chats. Mail links, as in
 * `mailto:anna@example.org?subject=Hello`, become their address.
 */
export const tidyAddresses = (text: string): string =>
  text.replace(/\p{Cf}/gu, '').replace(/mailto:([^\s,;<>?]*)(?:\?[^\s,;<>]*)?/gi, '$1');

/** Returns whether a text is exactly one e-mail address. */
export function isMailAddress(text: string): boolean {
  return text.length <= 320 && /^[^\s<>@]+@[^\s<>@]+\.[^\s<>@]+$/.test(text);
}
