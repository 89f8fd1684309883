import { hasOnly, isRecord } from '../records.ts';
import { UserError } from '../user-error.ts';
import { normalizeBadgeColor, normalizeEmoji } from './badge.ts';

/**
 * A mailbox's name and mark as all devices of the user show it. An empty emoji or colour hides the account's own; an
 * absent one leaves it in force.
 */
export type MailboxAppearance = { name?: string; emoji?: string; color?: string };

/** The refusal to overwrite an appearance that the user never saw. The page offers to load it. */
export const MAILBOX_APPEARANCE_CHANGED =
  'Оформление ящика изменилось на другом устройстве. Откройте сохранённую версию.';

const FIELDS = ['name', 'emoji', 'color'];

export function normalizeMailboxAppearance(value: unknown): MailboxAppearance {
  if (!isRecord(value) || !hasOnly(value, FIELDS)) {
    throw new UserError('Некорректное оформление почтового ящика.');
  }
  const { name, emoji, color } = value;
  return {
    ...(name !== undefined && { name: mailboxName(name) }),
    ...(emoji !== undefined && { emoji: normalizeEmoji(emoji) ?? '' }),
    ...(color !== undefined && { color: normalizeBadgeColor(color) ?? '' }),
  };
}

function mailboxName(value: unknown): string {
  const name = typeof value === 'string' && value.length <= 120 ? value.trim() : '';
  if (!name || /[\u0000-\u001f\u007f]/.test(String(value))) {
    throw new UserError('Введите название ящика длиной до 120 символов.');
  }
  return name;
}
