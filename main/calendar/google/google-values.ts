import { cutText } from '../../../shared/text.ts';

/** An id, token or tag from Google: visible characters without spaces. */
export function validOpaque(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength && /^[^\0-\x20\x7f]+$/.test(value);
}

/** An id that is safe in a path. */
export function isResourceId(value: unknown): value is string {
  return validOpaque(value, 1_024) && value !== '.' && value !== '..';
}

export function plainText(value: unknown, maxLength: number): string {
  return typeof value === 'string' ? cutText(value.replaceAll('\0', '').trim(), maxLength) : '';
}
