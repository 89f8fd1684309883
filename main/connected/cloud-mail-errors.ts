import { FOLDER_REFUSALS } from '../../shared/mail/folder-changes.ts';
import { UserError } from '../../shared/user-error.ts';

/** Creates an error of the client for connected mailboxes. */
export const cloudError = (text: string, code: string): UserError => new UserError(text, { code });

export const invalidResponse = () =>
  cloudError('Velmora Sync вернул неверные данные подключения к почте.', 'MAIL_CLOUD_RESPONSE');
export const signIn = () =>
  cloudError('Войдите в Velmora Sync, чтобы пользоваться этим ящиком.', 'MAIL_CLOUD_SESSION');
export const reconnect = () =>
  cloudError('Почта требует повторного подключения. Откройте настройки этого ящика.', 'MAIL_CLOUD_RECONNECT');
export const methodChanged = () =>
  cloudError('Способ входа в почту изменился. Обновите список писем.', 'MAIL_CLOUD_METHOD_CHANGED');

const INVALID_OPERATION = 'Некорректные параметры работы с почтой.';

/** Messages for the error codes of the mail gateway. The mail servers' own errors use the same codes here. */
const GATEWAY_ERRORS: Readonly<Record<string, string>> = {
  VALIDATION: INVALID_OPERATION,
  NOT_FOUND: 'Письмо или вложение больше недоступно.',
  TOO_LARGE: 'Письмо или вложение превышает допустимый размер.',
  STALE_MAILBOX: 'Папка обновилась. Обновите список писем.',
  FOLDER_MISSING: 'Папка отсутствует на почтовом сервере.',
  FLAG_FAILED: 'Почтовый сервер не изменил флаги писем.',
  MOVE_FAILED: 'Почтовый сервер не переместил письма.',
  MOVE_UNSUPPORTED: 'Почтовый сервер не поддерживает безопасное перемещение писем.',
  ARCHIVE_FETCH_INCOMPLETE: 'Почтовый сервер вернул неполные данные для архива.',
  ARCHIVE_UIDNEXT: 'Почтовый сервер не сообщил номер последнего письма для архива.',
  ARCHIVE_UIDVALIDITY: 'Почтовый сервер не сообщил версию папки для архива.',
  mail_archive_timeout: 'Почтовый сервер не успел передать данные архива. Загрузка повторится автоматически.',
  mail_gateway_busy: 'Почтовый шлюз занят. Повторите попытку чуть позже.',
  mail_provider_unavailable: 'Почтовый сервер временно недоступен через Velmora Sync.',
  MAIL_SMTP_SEND: 'Почтовый сервер не подтвердил отправку. Проверьте «Отправленные» перед повтором.',
};

/** Messages for the reasons why a queued change failed. */
const MUTATION_ERRORS: Readonly<Record<string, string>> = {
  ...GATEWAY_ERRORS,
  mail_invalid_operation: INVALID_OPERATION,
  mail_connection_not_found: 'Подключение к почте недоступно в этом профиле.',
  mail_operation_too_large: 'Слишком много изменений за один запрос.',
  mail_mutation_conflict: 'Это изменение уже было отправлено с другими параметрами.',
  mail_folder_used_by_rule: 'Эта папка используется в правилах. Измените правила перед удалением.',
  mail_rule_folder_update_failed: 'Проверьте список папок и правила после изменения папки.',
  mail_provider_rejected: 'Почтовый сервер отклонил изменение.',
  FOLDER_CONFLICT: FOLDER_REFUSALS.taken,
  FOLDER_NOT_EMPTY: 'Папка содержит вложенные папки.',
  GMAIL_API_INVALID: 'Gmail отклонил изменение. Обновите список писем или папок.',
  GMAIL_API_FORBIDDEN: 'Gmail запретил изменение.',
  GMAIL_API_SCOPE: 'Переподключите ящик и разрешите Velmora доступ к почте.',
};

export function mutationFailed(code: string): UserError {
  const providerCode = Object.hasOwn(MUTATION_ERRORS, code) ? code : 'mail_provider_rejected';
  const error = new UserError(MUTATION_ERRORS[providerCode] ?? '', { code: 'MAIL_MUTATION_FAILED' });
  return Object.assign(error, { providerCode });
}

export type RequestKind = 'discovery' | 'gateway' | 'mutation' | 'ordinary';

const refused = (code: string, text: string) => () => cloudError(text, code);
/** Codes with the same meaning for every request. */
const SERVICE_CODES: Readonly<Record<string, () => UserError>> = {
  mail_reconnect_required: reconnect,
  mail_connection_changed: methodChanged,
  mail_method_epoch_changed: methodChanged,
  mail_attempt_expired: refused('MAIL_CLOUD_EXPIRED', 'Время для входа истекло. Начните подключение заново.'),
  mail_enrollment_paused: refused(
    'MAIL_CLOUD_ENROLLMENT_PAUSED',
    'Подключение новых почтовых ящиков временно приостановлено. Попробуйте позже.',
  ),
  mail_imap_domain_unavailable: refused(
    'MAIL_CLOUD_PROVIDER',
    'Подключение на всех устройствах недоступно для этого почтового домена.',
  ),
  mail_imap_managed_connection: refused(
    'MAIL_CLOUD_CONFLICT',
    'Ящик уже подключён через серверы домена. Для переподключения откройте настройки ящика и оставьте серверы домена.',
  ),
  mail_address_already_connected: refused(
    'MAIL_CLOUD_CONFLICT',
    'Этот ящик уже подключён на всех устройствах. Используйте его текущее подключение.',
  ),
  mail_imap_servers_invalid: refused(
    'MAIL_CLOUD_SERVER',
    'Проверьте имена серверов IMAP и SMTP. Нужны публичные адреса почтового провайдера.',
  ),
  mail_imap_verification_timeout: refused(
    'MAIL_CLOUD_VERIFICATION',
    'Почтовый сервер не ответил вовремя. Проверьте настройки IMAP и SMTP и повторите подключение.',
  ),
  mail_imap_credentials_invalid: refused(
    'MAIL_CLOUD_CREDENTIALS',
    'Почтовый сервер отклонил вход. Проверьте пароль для почтовой программы.',
  ),
  mail_account_verification_failed: refused(
    'MAIL_CLOUD_VERIFICATION',
    'Почтовый сервер не подтвердил чтение и отправку почты. Проверьте доступ по IMAP и SMTP.',
  ),
  mail_operation_too_large: refused('MAIL_CLOUD_SIZE', 'Письмо или вложение превышает допустимый размер.'),
};

/** Converts a refusal by the service to an error. */
export function refusalError(status: number, code: string, kind: RequestKind): UserError {
  if (kind === 'mutation' && code === 'mail_mutation_not_found') {
    return cloudError('Velmora Sync не нашёл изменение.', 'MAIL_CLOUD_MUTATION_NOT_FOUND');
  }
  if (kind === 'mutation' && Object.hasOwn(MUTATION_ERRORS, code)) return mutationFailed(code);
  if (kind === 'gateway' && Object.hasOwn(GATEWAY_ERRORS, code)) {
    const isPassing = code === 'mail_gateway_busy';
    return Object.assign(new UserError(GATEWAY_ERRORS[code] ?? '', { code }), { isPassing });
  }
  if (Object.hasOwn(SERVICE_CODES, code)) return SERVICE_CODES[code]?.() ?? invalidResponse();
  if (status === 404)
    return cloudError('Подключение к почте недоступно в этом профиле.', 'MAIL_CLOUD_NOT_FOUND');
  if (status === 429) {
    const text = 'Слишком много запросов. Повторите чуть позже.';
    return Object.assign(cloudError(text, 'MAIL_CLOUD_UNAVAILABLE'), { isPassing: true });
  }
  if (status === 409) {
    return cloudError('Подключение изменилось. Обновите настройки и повторите.', 'MAIL_CLOUD_CONFLICT');
  }
  const text = 'Velmora Sync не смог выполнить подключение к почте. Повторите попытку.';
  return Object.assign(cloudError(text, 'MAIL_CLOUD_UNAVAILABLE'), { isPassing: status >= 500 });
}
