/** Addresses copied from pages and chats bring signs along that nobody sees, such as marks of the reading direction. */
export const withoutUnseenSigns = (text: string): string => text.replace(/\p{Cf}/gu, '');

/** Whether a text is one e-mail address and nothing else. */
export function isMailAddress(text: string): boolean {
  return text.length <= 320 && /^[^\s<>@]+@[^\s<>@]+\.[^\s<>@]+$/.test(text);
}
