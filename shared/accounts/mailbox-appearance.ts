import { hasOnly, isRecord } from '../records.ts';
import { UserError } from '../user-error.ts';
import { normalizeBadgeColor, normalizeEmoji } from './badge.ts';

/** A mailbox's name and badge on all devices. Empty values hide the account's own, missing ones keep them. */
export type MailboxAppearance = { name?: string; emoji?: string; color?: string };

/** The error when another device has changed the appearance. The page offers to load the new one. */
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
