/** Removes invisible characters, such as direction marks, which are copied along from web pages and chats. */
export const withoutUnseenSigns = (text: string): string => text.replace(/\p{Cf}/gu, '');

/** Returns whether a text is exactly one e-mail address. */
export function isMailAddress(text: string): boolean {
  return text.length <= 320 && /^[^\s<>@]+@[^\s<>@]+\.[^\s<>@]+$/.test(text);
}
