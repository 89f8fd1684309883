/** Whether a text is one e-mail address and nothing else. */
export function isMailAddress(text: string): boolean {
  return text.length <= 320 && /^[^\s<>@]+@[^\s<>@]+\.[^\s<>@]+$/.test(text);
}
