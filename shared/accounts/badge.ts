import type { JsonRecord } from '../records.ts';
import { UserError } from '../user-error.ts';

/** How an account, a group or a folder is marked in lists. */
export type Badge = { emoji?: string; color?: string };

const EMOJI_MAX_LENGTH = 32;
const HEX_COLOR = /^#[0-9a-f]{6}$/i;

/** The colour in lower case; undefined when there is none. */
export function normalizeBadgeColor(value: unknown): string | undefined {
  if (value === undefined) return undefined;
  const color = typeof value === 'string' ? value.trim() : undefined;
  if (color === '') return undefined;
  if (color === undefined || !HEX_COLOR.test(color)) {
    throw new UserError('Укажите цвет в формате #RRGGBB или оставьте поле пустым.');
  }
  return color.toLowerCase();
}

/** The one emoji; undefined when there is none. */
export function normalizeEmoji(value: unknown): string | undefined {
  if (value === undefined) return undefined;
  const emoji = typeof value === 'string' && value.length <= EMOJI_MAX_LENGTH ? value.trim() : undefined;
  if (emoji === '') return undefined;
  if (emoji === undefined || !isOneEmoji(emoji)) {
    throw new UserError('Введите один эмодзи или оставьте поле пустым.');
  }
  return emoji;
}

/** Made only here: reading this expression takes 15 ms, for which the start of the program has no time. */
function isOneEmoji(text: string): boolean {
  return /^(?:\p{RGI_Emoji}|\p{Extended_Pictographic})$/v.test(text);
}

/** The mark that a record carries, without members for what it lacks. */
export function normalizeBadge(source: JsonRecord | Badge): Badge {
  const emoji = normalizeEmoji(source.emoji);
  const color = normalizeBadgeColor(source.color);
  return { ...(emoji && { emoji }), ...(color && { color }) };
}
