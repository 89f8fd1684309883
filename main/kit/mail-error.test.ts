import { expect, test } from 'vitest';
import { UserError } from '../../shared/user-error.ts';
import { mailError } from './mail-error.ts';

const SIGN_IN = 'Почтовый сервер отклонил вход. Проверьте пароль приложения и доступ IMAP.';
const NETWORK = 'Не удалось подключиться к почтовому серверу. Проверьте сеть и настройки.';
const UNKNOWN = 'Не удалось выполнить операцию.';
const long = 'д'.repeat(500);

test.each([
  [{ code: 'MAIL_CONNECTION_CHECK', message: long, authenticationFailed: true }, long.slice(0, 480)],
  [{ code: 'MAIL_CLOUD_UNSUPPORTED', message: long }, long.slice(0, 400)],
  [
    { code: 'MAIL_LIST_TIMEOUT', message: 'x' },
    'Почтовый сервер не ответил вовремя. Повторите загрузку писем.',
  ],
  [{ code: 'GMAIL_API_FAILED', message: 'auth' }, 'auth'],
  [{ code: 'mail_translation_timeout', message: 'Перевод не успел.' }, 'Перевод не успел.'],
  [{ code: 'mail_archive_timeout', message: 'Загрузка повторится.' }, 'Загрузка повторится.'],
  [
    { code: 'contacts_provider_reconnect', message: 'Подключите аккаунт заново.' },
    'Подключите аккаунт заново.',
  ],
  [{ code: 'SYNC_LEGACY_CREDENTIALS', message: 'Нужно обновить аккаунт.' }, 'Нужно обновить аккаунт.'],
  [{ message: 'Invalid credentials', authenticationFailed: true }, SIGN_IN],
  [{ code: 'EAUTH' }, SIGN_IN],
  [new UserError('Папка не создана.', { cause: { authenticationFailed: true } }), SIGN_IN],
  [Object.assign(new Error('connect'), { code: 'ECONNREFUSED' }), NETWORK],
  [Object.assign(new Error('connect EHOSTUNREACH'), { code: 'EHOSTUNREACH', syscall: 'connect' }), NETWORK],
  [Object.assign(new Error('EROFS: read-only file system'), { code: 'EROFS', syscall: 'open' }), UNKNOWN],
  [new Error('Socket closed'), NETWORK],
  [new TypeError('fetch failed'), NETWORK],
  [new TypeError('terminated'), NETWORK],
  [new Error('Письмо не найдено'), 'Письмо не найдено'],
  [new Error(''), UNKNOWN],
  ['thrown text', UNKNOWN],
  [undefined, UNKNOWN],
])('%j becomes one sentence for the user', (failure, text) => {
  expect(mailError(failure)).toBe(text);
});
