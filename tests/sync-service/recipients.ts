import { MalformedRequest } from '../stand-ins/forms.ts';

const ADDRESS = /^[^\s<>@\p{C}]+@[^\s<>@\p{C}]+\.[^\s<>@\p{C}]+$/u;

/** The service treats every text between two separators as an address, even an empty one. */
export function checkRecipients(letter: { to?: unknown; cc?: unknown; bcc?: unknown }): void {
  for (const field of ['to', 'cc', 'bcc'] as const) {
    const list = String(letter[field] ?? '');
    if (list === '' && field !== 'to') continue;
    const wrong = list.split(/[,;]/).find((entry) => !ADDRESS.test(entry.trim()));
    if (wrong !== undefined) throw new MalformedRequest(`"${wrong}" in ${field} is no address`);
  }
}
