import type { JsonRecord } from '../records.ts';
import { UserError } from '../user-error.ts';

/** The emoji and the colour that mark an account, a group or a folder in lists. */
export type Badge = { emoji?: string; color?: string };

const EMOJI_MAX_LENGTH = 32;
const HEX_COLOR = /^#[0-9a-f]{6}$/i;

/** Returns the colour in lower case; undefined if there is none. */
export function normalizeBadgeColor(value: unknown): string | undefined {
  if (value === undefined) return undefined;
  const color = typeof value === 'string' ? value.trim() : undefined;
  if (color === '') return undefined;
  if (color === undefined || !HEX_COLOR.test(color)) {
    throw new UserError('Укажите цвет в формате #RRGGBB или оставьте поле пустым.');
  }
  return color.toLowerCase();
}

/** Returns the emoji; undefined if there is none. */
export function normalizeEmoji(value: unknown): string | undefined {
  if (value === undefined) return undefined;
  const emoji = typeof value === 'string' && value.length <= EMOJI_MAX_LENGTH ? value.trim() : undefined;
  if (emoji === '') return undefined;
  if (emoji === undefined || !isOneEmoji(emoji)) {
    throw new UserError('Введите один эмодзи или оставьте поле пустым.');
  }
  return emoji;
}

/** Thousands of folders can have the same few emojis. */
const knownEmojis = new Set<string>();

/** Compiled here at the first use, not when the program starts, because that takes 15 ms. */
function isOneEmoji(text: string): boolean {
  const isKnown = knownEmojis.has(text) || /^(?:\p{RGI_Emoji}|\p{Extended_Pictographic})$/v.test(text);
  if (isKnown) knownEmojis.add(text);
  return isKnown;
}

/** Returns the record's badge, without members for missing values. */
export function normalizeBadge(source: JsonRecord | Badge): Badge {
  const emoji = normalizeEmoji(source.emoji);
  const color = normalizeBadgeColor(source.color);
  return { ...(emoji && { emoji }), ...(color && { color }) };
}
