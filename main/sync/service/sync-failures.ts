import { UserError } from '../../../shared/user-error.ts';

const TEXTS = {
  SYNC_SESSION_INVALID: 'Сессия синхронизации завершилась. Войдите снова.',
  SYNC_LEGACY_CREDENTIALS: 'Нужно обновить аккаунт синхронизации.',
  SYNC_ACCOUNT_EXISTS: 'Аккаунт с таким email уже существует. Выберите «Войти».',
  SYNC_DATA_KEY_MISMATCH: 'Сохранённый ключ не открывает прежние зашифрованные данные.',
  SYNC_DATA_KEY_UNAVAILABLE: 'Не удалось получить ключ облачных данных. Повторите попытку.',
  AUTO_SYNC_INTERRUPTED: 'Состояние аккаунтов изменилось. Повторите синхронизацию.',
};

export function syncFailure(code: keyof typeof TEXTS): UserError {
  return new UserError(TEXTS[code], { code });
}
