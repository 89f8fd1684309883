import { errorCode } from '../../shared/user-error.ts';
import { errorMessage } from '../kit/process/error-message.ts';

const GONE = 'Письмо недоступно. Возможно, оно было перемещено или удалено.';
const TEXTS: Readonly<Record<string, string>> = {
  mail_reminder_conflict:
    'Напоминание изменилось на другом устройстве. Обновите список, чтобы увидеть изменения.',
  mail_reminder_owner_changed: 'Аккаунт Velmora Sync изменился. Откройте напоминания заново.',
  mail_reminder_exists: 'Для письма уже есть напоминание. Его можно перенести в разделе «Напоминания».',
  mail_reminder_stale: GONE,
  mail_reminder_unavailable: GONE,
  mail_reminder_lookup_timeout: 'Почтовый сервер не ответил вовремя. Попробуйте открыть письмо ещё раз.',
  mail_reminders_unavailable: 'Напоминания сейчас недоступны.',
  mail_method_epoch_changed: 'Способ подключения ящика изменился. Откройте письмо заново.',
  mail_reminder_invalid: 'Проверьте дату и время напоминания.',
  mail_reminder_limit: 'Достигнут лимит напоминаний. Уберите ненужные и повторите.',
};

export function reminderErrorText(failure: unknown): string {
  const code = errorCode(failure)?.toLowerCase() ?? '';
  return TEXTS[code] ?? errorMessage(failure);
}
