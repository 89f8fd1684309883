import { UserError } from '../user-error.ts';

const UNAVAILABLE = 'Напоминания недоступны. Проверьте вход в Velmora Sync и подключение к интернету.';
const GONE = 'Письмо больше недоступно по сохранённой ссылке.';
const TEXTS = {
  mail_reminders_unavailable: UNAVAILABLE,
  mail_reminder_owner_changed: 'Аккаунт Velmora Sync изменился. Откройте напоминания заново.',
  mail_reminder_invalid: 'Проверьте письмо и время напоминания.',
  mail_reminder_not_found: 'Напоминание больше недоступно.',
  mail_reminder_conflict: 'Напоминание изменилось на другом устройстве. Обновите список.',
  mail_reminder_exists: 'Для этого письма уже есть напоминание.',
  mail_reminder_stale: GONE,
  mail_reminder_unavailable: GONE,
  mail_reminder_lookup_timeout: 'Почтовый сервер не успел проверить письмо. Повторите открытие.',
  mail_reminder_limit: 'Достигнут лимит в 200 напоминаний.',
  mail_method_epoch_changed: 'Способ подключения изменился. Обновите список ящиков и откройте письмо заново.',
};
type MailReminderErrorCode = keyof typeof TEXTS;

/** Accepts unknown codes too, because a newer service may send them. */
export function mailReminderError(code: MailReminderErrorCode | (string & {})): UserError {
  const isKnown = Object.hasOwn(TEXTS, code);
  return new UserError(isKnown ? TEXTS[code as MailReminderErrorCode] : UNAVAILABLE, { code });
}
